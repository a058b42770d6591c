/*
 * Maps each kind of git change to the icon, label and colour of its badge.
 */
import type { GitChangeKind } from '@shared/contract/git.ts'

interface FileOperationBadge {
  icon: string
  label: string
  color: 'success' | 'warning' | 'error' | 'primary'
}

/**
 * The `Record` over `GitChangeKind` requires an entry for every kind, so a kind added to the
 * contract fails type checking until it has a badge here.
 */
export const FILE_OPERATION_BADGES: Readonly<Record<GitChangeKind, FileOperationBadge>> = {
  added: { icon: 'lucide:plus', label: 'Added file', color: 'success' },
  copied: { icon: 'lucide:copy', label: 'Copied file', color: 'primary' },
  deleted: { icon: 'lucide:trash', label: 'Deleted file', color: 'error' },
  renamed: { icon: 'lucide:text-cursor-input', label: 'Renamed file', color: 'primary' },
  typeChanged: { icon: 'lucide:file-type', label: 'Changed file type', color: 'warning' },
  unmerged: { icon: 'lucide:git-pull-request-arrow', label: 'Unmerged file', color: 'error' },
  untracked: { icon: 'lucide:circle-question-mark', label: 'Untracked file', color: 'primary' },
  modified: { icon: 'lucide:pen', label: 'Modified file', color: 'warning' },
}
