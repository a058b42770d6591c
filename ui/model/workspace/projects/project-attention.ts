/**
 * Describes what in a project needs attention and joins such records for projects with a common
 * icon: a flag is set if any project sets it, while counts are added up.
 */
export interface ProjectAttention {
  folderMissing: boolean
  needsInput: number
  checksFailing: number
  running: boolean
}

export const NO_ATTENTION: ProjectAttention = Object.freeze({
  folderMissing: false,
  needsInput: 0,
  checksFailing: 0,
  running: false,
})

/** Combines several projects that share one icon. */
export function joinAttention(all: readonly ProjectAttention[]): ProjectAttention {
  // Without projects, the values equal those of NO_ATTENTION.
  return {
    folderMissing: all.some(({ folderMissing }) => folderMissing),
    needsInput: all.reduce((sum, { needsInput }) => sum + needsInput, 0),
    checksFailing: all.reduce((sum, { checksFailing }) => sum + checksFailing, 0),
    running: all.some(({ running }) => running),
  }
}
