import type { Velmora } from '@/store/useVelmora.ts'
import type { CommandPaletteGroup } from '../palette-item.ts'
import { getPaletteProjectId } from '../palette-store.ts'

/** "cart.js", "src/cart": no address, and no number. */
const FILE_NAME = /^(?=.*[a-z])[^\s:]*(?:\/[^\s:]*|\.[a-z]\w*)$/i

/** The palette lists no files: what is called like one leads to where they are found. */
export function buildFileSearch(store: Velmora, term: string): CommandPaletteGroup | null {
  const name = term.trim()
  const project = store.getProjectById(getPaletteProjectId(store))
  if (!project || !store.getGitRepoSnapshot(project.id) || !FILE_NAME.test(name)) return null
  return {
    id: 'files',
    label: 'Files',
    items: [
      {
        id: 'files:find',
        kind: 'git',
        label: `Find “${name}” among the files of ${project.name}`,
        description: 'Shows its text, and who wrote each line',
        icon: 'i-lucide-file-search',
        isLastResort: true,
        onSelect: () => store.openGitPathPalette(project.id, 'blame', name),
      },
    ],
  }
}
