export interface FileOperationBadge {
  icon: string
  label: string
  color: 'success' | 'warning' | 'error' | 'primary'
}

export const FILE_OPERATION_BADGES = {
  added: { icon: 'lucide:plus', label: 'Added file', color: 'success' },
  copied: { icon: 'lucide:copy', label: 'Copied file', color: 'primary' },
  deleted: { icon: 'lucide:trash', label: 'Deleted file', color: 'error' },
  renamed: { icon: 'lucide:text-cursor-input', label: 'Renamed file', color: 'primary' },
  typeChanged: { icon: 'lucide:file-type', label: 'Changed file type', color: 'warning' },
  unmerged: { icon: 'lucide:git-pull-request-arrow', label: 'Unmerged file', color: 'error' },
  untracked: { icon: 'lucide:circle-question-mark', label: 'Untracked file', color: 'primary' },
  modified: { icon: 'lucide:pen', label: 'Modified file', color: 'warning' },
} as const satisfies Record<string, FileOperationBadge>
export type GitChangeKind = keyof typeof FILE_OPERATION_BADGES

/** What git did to a file; whatever else it reports is a modification. */
export function fileOperationBadge(changeKind: string): FileOperationBadge {
  return Object.hasOwn(FILE_OPERATION_BADGES, changeKind)
    ? FILE_OPERATION_BADGES[changeKind as GitChangeKind]
    : FILE_OPERATION_BADGES.modified
}
