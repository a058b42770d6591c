import type { DropdownMenuItem } from '@nuxt/ui'
import { fileNameOf } from '@shared/paths.ts'
import type { GitChangeSectionId } from '@/model/git/change-sections.ts'

export interface WorktreeAction {
  type: 'stage' | 'unstage' | 'discard' | 'resolveConflict'
  path: string
}
interface WorktreeItem {
  type: WorktreeAction['type']
  file: string
  folder: string | null
  icon: string
}
const ACTIONS: Record<GitChangeSectionId, WorktreeItem> = {
  unstaged: { type: 'stage', file: 'Stage', folder: 'Stage all', icon: 'i-lucide-plus' },
  staged: { type: 'unstage', file: 'Unstage', folder: 'Unstage all', icon: 'i-lucide-minus' },
  conflicts: { type: 'resolveConflict', file: 'Resolve conflict', folder: null, icon: 'i-lucide-wrench' },
}

/** Returns the menu items that stage, unstage or discard a changed file, in the list of changes and in the diff. */
export function changedFileItems(
  place: {
    path: string
    isFolder: boolean
    section: GitChangeSectionId
    disabled?: boolean
    /** Whether the menu was opened on a line. The label then says that the action applies to the whole file. */
    isLine?: boolean
  },
  run: (action: WorktreeAction) => void,
  kbdsOf: (command: string) => string[] = () => [],
): DropdownMenuItem[][] {
  const { path, isFolder, section, disabled, isLine } = place
  const { type, file, folder, icon } = ACTIONS[section]
  const ofFile = isLine && folder ? `${file} all of ${fileNameOf(path)}` : file
  const label = isFolder ? folder : ofFile
  const groups: DropdownMenuItem[][] = []
  const kbds = section === 'conflicts' ? [] : kbdsOf('toggleGitChangeStaged')
  if (label) groups.push([{ label, icon, kbds, disabled, onSelect: () => run({ type, path }) }])
  const discard = isLine ? `Discard all changes in ${fileNameOf(path)}…` : 'Discard changes…'
  if (section === 'unstaged')
    groups.push([
      {
        label: isFolder ? 'Discard all…' : discard,
        icon: 'i-lucide-undo-2',
        color: 'error',
        kbds: kbdsOf('discardGitChange'),
        disabled,
        onSelect: () => run({ type: 'discard', path }),
      },
    ])
  return groups
}
