import type { Project } from '@shared/contract/workspace.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import { orderedProjects } from '@/store/workspace/projects/ordered-projects.ts'
import type { CommandPaletteGroup, CommandPaletteItem } from '../palette-item.ts'
import { resolveProjectFromCandidates } from '../../active-project.ts'

/** Recognises names and paths of files, such as "cart.js" and "src/cart", but not URLs or numbers. */
const FILE_NAME = /^(?=.*\p{L})[^\s:]*(?:\/[^\s:]*|\.[a-z]\w*)$/iu
/** Recognises a single word, because people often type a file's name without its extension. */
const ONE_WORD = /^\p{L}[\p{L}\p{M}\p{N}_-]{2,}$/u

async function findFiles(store: Velmora, cwd: string, name: string): Promise<string[]> {
  const files = await store.listGitTrackedFiles(cwd, name)
  const named = files.filter(file => file === name || file.endsWith(`/${name}`))
  return named.length ? named : files
}
interface Found {
  project: Project
  cwd: string
  files: readonly string[]
}
/** Searches for a file in the active project first, then in all others. */
async function findAnywhere(store: Velmora, here: Project, cwd: string, name: string): Promise<Found> {
  const read = orderedProjects(store).filter(({ id }) => store.getGitRepoSnapshot(id))
  for (const place of [{ project: here, cwd }, ...read.map(project => ({ project, cwd: project.path }))]) {
    const files = await findFiles(store, place.cwd, name)
    if (files.length) return { ...place, files }
  }
  return { project: here, cwd, files: [] }
}

/** Searches for a file. If there is only one match, opens it; otherwise lists the matches. */
async function openFile(store: Velmora, here: Project, folder: string, name: string): Promise<void> {
  const { project, cwd, files } = await findAnywhere(store, here, folder, name)
  const [file, ...others] = files
  if (!file || others.length) return store.openGitPathPalette(project.id, 'blame', { cwd, query: name })
  const label = `Blame · ${file.slice(file.lastIndexOf('/') + 1)}`
  await store.openGitBlamePaneInDedicatedTab(project.id, cwd, label, file, null)
}

/** Returns an item that searches for a file by the typed name. The palette itself lists no files. */
export function buildFileSearch(
  store: Velmora,
  term: string,
  found: readonly CommandPaletteItem[],
): CommandPaletteGroup | null {
  const name = term.trim()
  const isFile = FILE_NAME.test(name)
  const project = resolveProjectFromCandidates(store)
  // `null` means that the project isn't a repository. `undefined` means that this isn't known yet, so it may be one.
  const isRepository = project && store.state.git.repoSnapshots[project.id] !== null
  if (!isRepository || !(isFile || ONE_WORD.test(name))) return null
  const place = store.getPaneEnvLocation(store.state.activeTabId, store.activePaneId.value ?? '')
  const env = store.getProjectEnvs(project.id).find(({ id, worktree }) => worktree && id === place?.envId)
  const find = (where: string, suffix: string, cwd: string | null): CommandPaletteItem => ({
    id: cwd ? 'files:find-in-worktree' : 'files:find',
    kind: 'git',
    label: `Find the file “${name}”${where}`,
    suffix,
    description: 'Shows its text, and who wrote each line',
    icon: 'i-lucide-file-search',
    onSelect: () => openFile(store, project, cwd ?? project.path, name),
  })
  return {
    id: 'files',
    label: 'Files',
    // The item comes before others that only mention the file's name, such as threads.
    searchOrder:
      isFile && !found.some(({ label }) => label.toLowerCase().startsWith(name.toLowerCase())) ? -1 : 0,
    // If the active pane works in a worktree, both versions of the file are offered.
    items: env
      ? [
          find(' in this worktree', `${project.name} · ${env.label}`, env.rootPath),
          find(" in the project's own folder", project.name, null),
        ]
      : [find('', project.name, null)],
  }
}
