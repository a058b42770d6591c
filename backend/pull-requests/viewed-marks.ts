import type { PullRequestViewedFiles } from '@shared/pull-requests/reviews.ts'
import { gitClient } from '../git/git-client.ts'
import type { Backend } from '../service.ts'
import type { Place } from './pull-reader.ts'

const KIND = 'viewed-files'
/** The commit at which each file was viewed, by the file's path. */
type Marks = Record<string, string>

/** Remembers which files the person has viewed, for forges that don't do that. A mark is removed when its file changes. */
export class ViewedMarks {
  constructor(private readonly backend: Backend) {}

  private id({ repo }: Place, number: number): string {
    return `${repo.forge}:${repo.instance}/${repo.repoFullName}#${number}`
  }
  private marks(place: Place, number: number): Marks {
    return this.backend.database.documents.get<Marks>(KIND, this.id(place, number)) ?? {}
  }
  set(place: Place, number: number, headSha: string, path: string, viewed: boolean): void {
    const { [path]: _before, ...others } = this.marks(place, number)
    const marks = viewed ? { ...others, [path]: headSha } : others
    this.backend.database.documents.put(KIND, this.id(place, number), marks)
  }
  async read(place: Place, number: number, headSha: string): Promise<PullRequestViewedFiles> {
    const marks = Object.entries(this.marks(place, number))
    const heads = [...new Set(marks.map(([, sha]) => sha))].filter(sha => sha !== headSha)
    const changed = new Map<string, Set<string>>()
    for (const head of heads) {
      const range = { cwd: place.cwd, base: head, head: headSha, mergeBase: false }
      const diff = await gitClient.run('readRefDiff', range).catch(() => null)
      if (diff) changed.set(head, new Set(diff.files.map(({ path }) => path)))
    }
    const viewedPaths = marks.flatMap(([path, sha]) =>
      sha === headSha || changed.get(sha)?.has(path) === false ? path : [],
    )
    return { viewedPaths, fetchedAtMs: Date.now() }
  }
}
