/** What a project wants its person to know. */
export interface ProjectAttention {
  folderMissing: boolean
  /** How many of its threads wait for the person. */
  needsInput: number
  /** On how many of its pull requests. */
  checksFailing: number
  running: boolean
}

export const NO_ATTENTION: ProjectAttention = Object.freeze({
  folderMissing: false,
  needsInput: 0,
  checksFailing: 0,
  running: false,
})

/** Of several projects that one mark stands for. */
export function joinAttention(all: readonly ProjectAttention[]): ProjectAttention {
  return {
    folderMissing: all.some(({ folderMissing }) => folderMissing),
    needsInput: all.reduce((sum, { needsInput }) => sum + needsInput, 0),
    checksFailing: all.reduce((sum, { checksFailing }) => sum + checksFailing, 0),
    running: all.some(({ running }) => running),
  }
}
