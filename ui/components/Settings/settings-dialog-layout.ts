const RAIL_BELOW = 860
const CONTENTS_FROM = 880

/** Whether the settings' width requires the compact navigation, and has space for the table of contents. */
export function settingsDialogLayout(width: number): { rail: boolean; toc: boolean } {
  return { rail: width > 0 && width < RAIL_BELOW, toc: width >= CONTENTS_FROM }
}
