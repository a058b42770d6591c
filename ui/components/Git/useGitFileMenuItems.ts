import type { DropdownMenuItem } from '@nuxt/ui'
import type { GitFileContext } from './git-repository.ts'
import { useGitFileActions } from './useGitFileActions.ts'
import { useOpenFileItems } from './useOpenFileItems.ts'

/** Menu items for any file in git: open it, its history, copy its path. `changed-file-items.ts` has those for changes. */
export function useGitFileMenuItems(
  repository: () => GitFileContext | null,
): (path: string, isFolder?: boolean) => DropdownMenuItem[][] {
  const { fileLink, openHistory, openBlame, copyText } = useGitFileActions(repository)
  const openItems = useOpenFileItems()
  const paneItem = (label: string, icon: string, onSelect: () => void): DropdownMenuItem => ({
    label,
    icon,
    class: 'pane-open-target',
    onSelect,
  })
  return (path, isFolder = false) => {
    if (!repository()) return []
    const views = [
      paneItem('File history', 'i-lucide-history', () => openHistory(path)),
      paneItem('Blame', 'i-lucide-user-search', () => openBlame(path)),
    ]
    const copy = { label: 'Copy path', icon: 'i-lucide-copy', onSelect: () => copyText(path) }
    return isFolder ? [[copy]] : [...openItems(path, fileLink(path)), [...views, copy]]
  }
}
