/** The repository and revision to which shown files belong. */
export interface GitFileContext {
  projectId: string
  cwd?: string | null
  /** Revision of the files; null for those on disk. */
  rev?: string | null
}
