namespace Kestrion.Vxkl {

public partial class WatermarkParams {
  /// <summary>The pages to stamp; at first all of them. <c>new PageRange(2, 2, PageSpec.AllPages)</c> is the third page.
  /// </summary>
  public PageRange TargetRange {
    get { return TargetRange_get(); }
    set { TargetRange_get().Become(Native.Required(value, nameof(value))); }
  }
}

public partial class PageRange {
  // For one that is part of a record.
  internal void Become(PageRange other) {
    StartPage_set(other.StartPage);
    EndPage_set(other.EndPage);
    PageSpec_set(other.PageSpec);
    PagePaperSource_set(other.PagePaperSource);
  }
}

}
