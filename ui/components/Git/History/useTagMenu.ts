import type { DropdownMenuItem } from '@nuxt/ui'
import type { GitLogCommit } from '@shared/contract/git.ts'
import { copyText } from '@/platform/clipboard.ts'
import { useGitCommitActions } from '@/store/git/useGitCommitActions.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** What can be done with the tag of a commit, wherever it is shown. */
export function useTagMenu(): {
  itemsOf: (
    projectId: string,
    name: string,
    commit: Pick<GitLogCommit, 'sha' | 'shortSha'>,
  ) => DropdownMenuItem[][]
} {
  const { git } = useVelmora().state
  const { checkoutCommit, pushTag, deleteTag, deleteRemoteTag } = useGitCommitActions()
  return {
    itemsOf(projectId, name, commit) {
      const disabled = git.mutatingTagProjectIds.has(projectId)
      const copy = () => copyText(name)
      return [
        [
          {
            label: 'Checkout (detached)',
            icon: 'i-lucide-git-commit-vertical',
            onSelect: () => void checkoutCommit(projectId, commit, { label: name }),
          },
        ],
        [
          {
            label: 'Push tag',
            icon: 'i-lucide-upload',
            disabled,
            onSelect: () => void pushTag(projectId, name),
          },
          { label: 'Copy name', icon: 'i-lucide-copy', onSelect: () => void copy() },
        ],
        [
          {
            label: 'Delete tag…',
            icon: 'i-lucide-trash-2',
            color: 'error',
            disabled,
            onSelect: () => void deleteTag(projectId, name),
          },
          {
            label: 'Delete on remote…',
            icon: 'i-lucide-cloud-off',
            color: 'error',
            disabled,
            onSelect: () => void deleteRemoteTag(projectId, name),
          },
        ],
      ]
    },
  }
}
