const RAIL_BELOW = 860
const CONTENTS_FROM = 880

/** Returns whether the settings are so narrow that they need the compact navigation, and whether a table of contents fits. */
export function settingsDialogLayout(width: number): { rail: boolean; toc: boolean } {
  return { rail: width > 0 && width < RAIL_BELOW, toc: width >= CONTENTS_FROM }
}
