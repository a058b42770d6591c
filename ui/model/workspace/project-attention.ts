/** What a project wants its person to know. */
export interface ProjectAttention {
  folderMissing: boolean
  running: boolean
}

export const NO_ATTENTION: ProjectAttention = Object.freeze({ folderMissing: false, running: false })

/** Of several projects that one mark stands for. */
export function joinAttention(all: readonly ProjectAttention[]): ProjectAttention {
  return {
    folderMissing: all.some(({ folderMissing }) => folderMissing),
    running: all.some(({ running }) => running),
  }
}
