import type { DropdownMenuItem } from '@nuxt/ui'
import type { GitLogCommit } from '@shared/contract/git.ts'
import { useMenuItems } from '@/components/Common/Keyboard/useMenuItems.ts'
import { copyText } from '@/platform/clipboard.ts'
import { onceAtRef } from '@/store/git/slow-refs.ts'
import { useGitCommitActions } from '@/store/git/useGitCommitActions.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export function useTagMenu(): {
  itemsOf: (
    projectId: string,
    name: string,
    commit: Pick<GitLogCommit, 'sha' | 'shortSha'>,
  ) => DropdownMenuItem[][]
} {
  const { git } = useVelmora().state
  const { checkoutCommit, pushTag, deleteTag, deleteRemoteTag } = useGitCommitActions()
  const toItems = useMenuItems()
  return {
    itemsOf(projectId, name, commit) {
      const disabled = git.mutatingTagProjectIds.has(projectId)
      const atTag = (act: typeof pushTag) => () => onceAtRef(projectId, name, '', () => act(projectId, name))
      const deleting = { color: 'error', needs: 'allowGitMutations', disabled } as const
      return toItems<() => unknown>(
        [
          [
            {
              label: 'Checkout (detached)',
              needs: 'allowGitMutations',
              icon: 'i-lucide-git-commit-vertical',
              action: () => checkoutCommit(projectId, commit, { label: name }),
            },
          ],
          [
            {
              label: 'Push tag',
              icon: 'i-lucide-upload',
              needs: 'allowGitMutations',
              disabled,
              action: atTag(pushTag),
            },
            { label: 'Copy name', icon: 'i-lucide-copy', action: () => copyText(name) },
          ],
          [
            {
              ...deleting,
              label: 'Delete tag…',
              icon: 'i-lucide-trash-2',
              action: atTag(deleteTag),
            },
            {
              ...deleting,
              label: 'Delete on remote…',
              icon: 'i-lucide-cloud-off',
              action: atTag(deleteRemoteTag),
            },
          ],
        ],
        act => act(),
      )
    },
  }
}
