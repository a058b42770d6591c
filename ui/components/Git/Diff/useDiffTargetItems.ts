import type { DropdownMenuItem } from '@nuxt/ui'
import { useShortcutKbds } from '@/commands/shortcuts/shortcut-labels.ts'
import type { GitChangeSectionId } from '@/model/git/change-sections.ts'
import { useDiffCommands } from './diff-commands.ts'
import { readDiffContextTarget } from './diff-context-target.ts'
import type { GitFileContext } from '../git-repository.ts'
import type { DiffSections } from './useDiffSections.ts'
import { useGitFileActions } from '../useGitFileActions.ts'
import { useOpenFileItems } from '../useOpenFileItems.ts'
import { type WorktreeAction, changedFileItems } from '../changed-file-items.ts'

type Items = DropdownMenuItem[][]

/** For the diff of a worktree: finds the section of a file, and tells whether files can't be staged now. */
export interface DiffWorktreeActions {
  sectionOf: (fileKey: string) => GitChangeSectionId | null
  disabled: boolean
}

export function useDiffTargetItems(options: {
  repository: () => GitFileContext | null
  worktreeActions: () => DiffWorktreeActions | null
  fileKeys: () => readonly string[]
  sections: Pick<DiffSections, 'collapsedKeys' | 'setCollapsed'>
  onWorktreeAction: (action: WorktreeAction) => void
  extraItems: () => ((element: Element) => Items) | null
}): (element: Element, selectedText: string) => Items {
  const { repository, sections, fileKeys } = options
  const { fileLink, openHistory, openBlame, copyText } = useGitFileActions(repository)
  const openItems = useOpenFileItems()
  const kbdsOf = useShortcutKbds()
  const commandOf = useDiffCommands()
  const item = (label: string, icon: string, onSelect: () => void, more: DropdownMenuItem = {}) => ({
    label,
    icon: `i-lucide-${icon}`,
    onSelect,
    ...more,
  })
  const blame = (path: string) =>
    item('Blame', 'user-search', () => openBlame(path), { class: 'pane-open-target' })

  function collapseItems(fileKey: string): DropdownMenuItem[] {
    const collapsed = sections.collapsedKeys.value
    const isCollapsed = collapsed.has(fileKey)
    const keys = fileKeys()
    const setAll = (next: boolean) => () => void sections.setCollapsed(keys, next)
    return [
      item(isCollapsed ? 'Expand' : 'Collapse', isCollapsed ? 'chevron-right' : 'chevron-down', () => {
        sections.setCollapsed([fileKey], !isCollapsed)
      }),
      item('Expand all', 'chevrons-up-down', setAll(false), {
        disabled: !keys.some(key => collapsed.has(key)),
        kbds: kbdsOf(commandOf('ExpandAllFiles')),
      }),
      item('Collapse all', 'chevrons-down-up', setAll(true), {
        disabled: keys.every(key => collapsed.has(key)),
        kbds: kbdsOf(commandOf('CollapseAllFiles')),
      }),
    ]
  }

  return (element, selectedText) => {
    const target = readDiffContextTarget(element)
    const extra = options.extraItems()?.(element) ?? []
    if (!target) return extra
    const { path, fileKey } = target
    const isKnown = repository() !== null
    const groups: Items = []
    if (target.kind === 'fileHeader') {
      groups.push(collapseItems(fileKey), ...openItems(path, fileLink(path)), [
        ...(isKnown
          ? [
              item('File history', 'history', () => openHistory(path), { class: 'pane-open-target' }),
              blame(path),
            ]
          : []),
        item('Copy path', 'copy', () => copyText(path)),
      ])
    } else {
      const { line, side, text } = target
      const isNew = side === 'new'
      groups.push(...openItems(path, fileLink(path, isNew ? line : null)), [
        ...(isKnown ? [blame(path)] : []),
        item(selectedText ? 'Copy selection' : 'Copy line', 'text-cursor', () =>
          copyText(selectedText || text),
        ),
        item(isNew ? 'Copy path:line' : 'Copy path', 'copy', () =>
          copyText(isNew ? `${path}:${line}` : path),
        ),
      ])
    }
    const actions = options.worktreeActions()
    const section = actions?.sectionOf(fileKey)
    if (actions && section)
      groups.push(
        ...changedFileItems(
          { path, isFolder: false, section, disabled: actions.disabled, isLine: target.kind === 'line' },
          options.onWorktreeAction,
        ),
      )
    return [...groups, ...extra].filter(group => group.length)
  }
}
