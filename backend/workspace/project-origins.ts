import type { Project } from '@shared/contract/workspace.ts'
import { isSameOrigin, type RepositoryOrigin } from '../git/repository-origin.ts'
import { findCheckout, isTrusted } from '../git/trust.ts'
import type { Documents } from '../storage/documents.ts'

const ORIGIN = 'repository-origin'

export type ReadOrigin = (request: { cwd: string }) => Promise<RepositoryOrigin | null>

/**
 * Remembers from which repository each project came. On another disk, or cloned anew, a repository has another folder and another
 * inode, and when a project is missed, its old folder can't be asked any more.
 */
export class ProjectOrigins {
  /** Projects whose repository was asked since the start. It may have no commit yet. */
  private readonly asked = new Set<string>()

  constructor(
    private readonly documents: () => Documents,
    private readonly read: ReadOrigin,
  ) {}

  /** Notes the origin of a project once its repository is trusted. Returns true only the first time. */
  async note({ id, path }: Project): Promise<boolean> {
    if (this.asked.has(id) || this.documents().get(ORIGIN, id)) return false
    if (!findCheckout(path) || !isTrusted(path)) return false
    this.asked.add(id)
    const origin = await this.read({ cwd: path })
    if (!origin?.remote && !origin?.firstCommit) return false
    this.documents().put(ORIGIN, id, origin)
    return true
  }
  /** Notes the origin again, because the person has chosen another folder for the project. */
  forget(projectId: string): void {
    this.asked.delete(projectId)
    this.documents().delete(ORIGIN, projectId)
  }
  isSame(one: Project, other: Project): boolean {
    const [a, b] = [one, other].map(({ id }) => this.documents().get<RepositoryOrigin>(ORIGIN, id))
    return a !== undefined && b !== undefined && isSameOrigin(a, b)
  }
}
