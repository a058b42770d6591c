/*
 * Turns routing candidates and a few options into groups of menu entries. Each entry carries an
 * `OpenInAction` as plain data, so the caller has to carry out whatever is chosen.
 */
import type { MenuGroups } from '../../app/menu-entry.ts'
import type { RoutingCandidate } from './open-intents.ts'

export type OpenInAction =
  | { type: 'openIn'; candidate: RoutingCandidate }
  | { type: 'openInEditor' }
  | { type: 'reveal' }
  | { type: 'copyPath' }

/** Menu for a file reference: panes that can show the file, then the editor and folder of this computer. */
export function buildOpenInMenuItems(options: {
  candidates: readonly RoutingCandidate[]
  editorLabel: string | null
  /**
   * Governs the whole second group: if false, "Copy path" is missing too, whatever
   * `includeCopyPath` says.
   */
  canOpenLocally: boolean
  includeCopyPath?: boolean
}): MenuGroups<OpenInAction> {
  const { candidates, editorLabel, canOpenLocally, includeCopyPath = true } = options
  // The candidates keep their order, so any ranking must be done before the call.
  const panes = candidates.map(candidate => ({
    label: `Open in ${candidate.label}`,
    description: candidate.detail,
    icon: 'i-lucide-panel-right',
    action: { type: 'openIn', candidate } as const,
  }))
  const copyPath = { label: 'Copy path', icon: 'i-lucide-copy', action: { type: 'copyPath' } } as const
  const local = [
    {
      label: `Open in ${editorLabel ?? 'editor'}`,
      icon: 'i-lucide-code',
      action: { type: 'openInEditor' } as const,
    },
    {
      label: 'Open containing folder',
      icon: 'i-lucide-folder-open',
      action: { type: 'reveal' } as const,
    },
    ...(includeCopyPath ? [copyPath] : []),
  ]
  // Empty groups are left out; without candidates and local actions the result is an empty list.
  return [panes, canOpenLocally ? local : []].filter(({ length }) => length > 0)
}
