import type { DropdownMenuItem } from '@nuxt/ui'
import { computed, type ComputedRef } from 'vue'
import { useDiffPaneHandles } from '@/commands/shortcuts/git-handles.ts'
import { useShortcutKbds } from '@/commands/shortcuts/shortcut-labels.ts'
import { useDiffViewMode } from '../Diff/useDiffViewMode.ts'

const DIFF_NAVIGATION_ACTIONS = [
  { verb: 'nextFile', label: 'Next file', icon: 'arrow-down', command: 'gitDiffNextFile' },
  { verb: 'previousFile', label: 'Previous file', icon: 'arrow-up', command: 'gitDiffPreviousFile' },
  { verb: 'openFilePicker', label: 'Jump to file', icon: 'search', command: 'gitDiffJumpToFile' },
  { verb: 'nextHunk', label: 'Next hunk', icon: 'chevrons-down', command: 'gitDiffNextHunk' },
  { verb: 'previousHunk', label: 'Previous hunk', icon: 'chevrons-up', command: 'gitDiffPreviousHunk' },
] as const

export function useDiffPaneMenuItems(paneId: string): ComputedRef<DropdownMenuItem[]> {
  const kbdsOf = useShortcutKbds()
  const mode = useDiffViewMode()
  return computed(() => {
    const isSplit = mode.value === 'split'
    return [
      ...DIFF_NAVIGATION_ACTIONS.map(({ verb, label, icon, command }) => ({
        label,
        icon: `i-lucide-${icon}`,
        kbds: kbdsOf(command),
        onSelect: () => void useDiffPaneHandles().get(paneId)?.[verb](),
      })),
      {
        label: isSplit ? 'Unified diff' : 'Side-by-side diff',
        icon: isSplit ? 'i-lucide-rows-2' : 'i-lucide-columns-2',
        kbds: kbdsOf('toggleGitDiffViewMode'),
        onSelect: () => void (mode.value = isSplit ? 'unified' : 'split'),
      },
    ]
  })
}
