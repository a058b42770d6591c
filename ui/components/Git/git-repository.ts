/** The repository and revision to which shown files belong. */
export interface GitFileContext {
  projectId: string
  cwd?: string | null
  /** Null for the files on disk. */
  rev?: string | null
}
