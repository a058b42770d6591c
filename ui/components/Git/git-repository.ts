/** The repository of files, and the revision that is shown of them. */
export interface GitFileContext {
  projectId: string
  cwd?: string | null
  /** Null for the working tree. */
  rev?: string | null
}
