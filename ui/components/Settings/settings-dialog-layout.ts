const RAIL_BELOW = 860
const CONTENTS_FROM = 880

/** What there is room for beside the page. */
export function settingsDialogLayout(width: number): { rail: boolean; toc: boolean } {
  return { rail: width > 0 && width < RAIL_BELOW, toc: width >= CONTENTS_FROM }
}
