import type { ScriptGroup } from '@shared/contract/workspace.ts'
import { withoutTrailingSeparators } from '@shared/paths.ts'

/**
 * Orders the script groups of a project for the explorer, the command palette and empty panes: pinned ones first, then the one in
 * the root folder, and custom scripts last.
 */
export function sortScriptGroups(
  projectPath: string,
  groups: readonly ScriptGroup[],
  pinnedIds: readonly string[],
): ScriptGroup[] {
  const root = withoutTrailingSeparators(projectPath)
  const ranks = ({ id, path, sourceType }: ScriptGroup) => [
    sourceType === 'custom',
    !pinnedIds.includes(id),
    withoutTrailingSeparators(path ?? '') !== root,
  ]
  return groups.toSorted((a, b) => {
    const [one, other] = [ranks(a), ranks(b)]
    const at = one.findIndex((rank, index) => rank !== other[index])
    if (at >= 0) return Number(one[at]) - Number(other[at])
    return (
      a.label.localeCompare(b.label, undefined, { sensitivity: 'base' }) ||
      (a.path ?? '').localeCompare(b.path ?? '') ||
      a.id.localeCompare(b.id)
    )
  })
}

const GROUP_ICONS: Readonly<Record<string, string>> = {
  custom: 'i-lucide-square-terminal',
  node: 'i-catppuccin-package-json',
  cargo: 'i-catppuccin-cargo',
  make: 'i-catppuccin-makefile',
}
export function scriptGroupIcon(sourceType: string): string {
  return GROUP_ICONS[sourceType] ?? 'i-lucide-box'
}
