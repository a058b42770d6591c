import { randomUUID } from 'node:crypto'
import { homedir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'
import type { OnboardingCandidate, ProjectCandidateTooling } from '@shared/contract/workspace.ts'
import { isForbiddenByPerson, readEntries } from '@system/files.ts'
import { toRealPath } from '@system/places.ts'
import { type Client, OWN_WINDOW } from '../clients.ts'
import { readCommitTimes } from '../git/commit-times.ts'
import { readPlainFile } from '../read-plain-file.ts'
import type { Backend, Handlers } from '../service.ts'
import { listProjects } from './app-data.ts'
import { detectLogo } from './logo-files.ts'
import { scanScripts } from './scripts/scan-scripts.ts'

const MAX_DEPTH = 4
const MAX_FOLDERS = 20_000
const AT_ONCE = 16
const MAX_HEAD = 4096
const MAX_LOG = 8 * 1024 * 1024
/** Matches folders that contain no projects of the person. */
const FOREIGN = /^(\..*|node_modules|vendor|target|Library|AppData|Applications|snap|Trash)$/i

async function inBatches<T, R>(items: readonly T[], read: (item: T) => Promise<R>): Promise<R[]> {
  const results: R[] = []
  for (let at = 0; at < items.length; at += AT_ONCE)
    results.push(...(await Promise.all(items.slice(at, at + AT_ONCE).map(read))))
  return results
}

/** Folders of macOS with photos and films. Reading one there asks the person for a permission that nothing here needs. */
const isMedia = (folder: string): boolean =>
  dirname(folder) === toRealPath(homedir()) && /^(Pictures|Music|Movies)$/.test(basename(folder))

/** Repository from whose `target/debug` this program runs. For those who only use Orvo, it is no project. */
const ownRepository = (): string => toRealPath(resolve(process.argv[1]!, '../../..'))

/**
 * Finds the repositories in a folder and below it. Within a repository, the search ends. `refused` gets the folders that the person
 * doesn't let Orvo read.
 */
async function findRepositories(root: string, refused: string[]): Promise<string[]> {
  const found: string[] = []
  const own = ownRepository()
  let folders = [root]
  let left = MAX_FOLDERS
  for (let depth = 0; depth <= MAX_DEPTH && folders.length > 0; depth++) {
    const looked = folders.slice(0, Math.max(0, left))
    left -= looked.length
    const inner = await inBatches(looked, async folder => {
      const entries = await readEntries(folder).catch((error: unknown) => {
        if (isForbiddenByPerson(error)) refused.push(folder)
        return []
      })
      const inside = entries.filter(entry => entry.isDirectory()).map(({ name }) => name)
      if (!inside.includes('.git'))
        return inside
          .filter(name => !FOREIGN.test(name))
          .map(name => join(folder, name))
          .filter(path => path !== own && !isMedia(path))
      found.push(folder)
      return []
    })
    folders = inner.flat()
  }
  return found
}

async function describe(
  path: string,
  added: ReadonlySet<string>,
): Promise<{ candidate: OnboardingCandidate; commit: string }> {
  const read = (file: string, maxBytes: number) =>
    readPlainFile(join(path, '.git', file), maxBytes)
      .then(String)
      .catch(() => '')
  // Reads plain files, because git doesn't run in a repository before the person trusts it.
  const [head, log] = await Promise.all([read('HEAD', MAX_HEAD), read('logs/HEAD', MAX_LOG)])
  const branch = /^ref: refs\/heads\/(.+)/.exec(head)?.[1]
  const [, commit = ''] = /^\w+ ([0-9a-f]{40}) /.exec(log.trimEnd().split('\n').at(-1)!) ?? []
  return { candidate: { path, name: basename(path), alreadyAdded: added.has(path), branch }, commit }
}
async function describeAll(
  paths: readonly string[],
  added: ReadonlySet<string>,
): Promise<OnboardingCandidate[]> {
  const found = await inBatches(paths, path => describe(path, added))
  const objects = paths.map(path => join(path, '.git', 'objects'))
  const commits = found.flatMap(({ commit }) => commit || [])
  const times = await readCommitTimes(objects, commits).catch(() => new Map<string, number>())
  return found.map(({ candidate, commit }) => ({ ...candidate, lastCommitAtMs: times.get(commit) }))
}

async function countScripts(path: string): Promise<ProjectCandidateTooling[]> {
  const counts = new Map<string, number>()
  for (const { scripts, sourceType } of await scanScripts(path, path))
    counts.set(sourceType, (counts.get(sourceType) ?? 0) + scripts.length)
  return [...counts].map(([kind, count]) => ({ kind, count }))
}

/** Finds repositories on the computer, so that the person can add many projects at once. */
export function createProjectCandidates(backend: Backend): Handlers {
  /**
   * Sends what takes longer to find out, such as the number of scripts, to the page that has asked. It follows as events, one
   * repository after the other.
   */
  async function tellDetails(
    scanId: string,
    candidates: readonly OnboardingCandidate[],
    page: Client,
  ): Promise<void> {
    for (const { path } of candidates) {
      const tooling = await countScripts(path).catch(() => [])
      backend.emit('onboarding:candidate-tooling', { scanId, path, tooling }, [page])
      const logo = await detectLogo(path).catch(() => undefined)
      const image = logo ? { mime: logo.mimeType, dataBase64: logo.dataBase64 } : null
      backend.emit('onboarding:candidate-logo', { scanId, path, logo: image }, [page])
    }
  }
  return {
    async discover_project_candidates({ roots: named = [homedir()] }, from = OWN_WINDOW) {
      const scanId = randomUUID()
      const roots = named.map(root => toRealPath(root))
      const added = new Set(listProjects(backend.database.documents).map(({ path }) => path))
      const refused: string[] = []
      const found = await Promise.all(roots.map(root => findRepositories(root, refused)))
      const paths = [...new Set(found.flat())]
      const candidates = await describeAll(paths, added)
      candidates.sort((a, b) => (b.lastCommitAtMs ?? 0) - (a.lastCommitAtMs ?? 0))
      // The events must come after the answer, because the page wouldn't know yet what they belong to.
      setTimeout(() => void tellDetails(scanId, candidates, from), 0)
      return { scanId, roots, candidates, refused }
    },
  }
}
