/*
 * Finds the web address of a pane's pull request, and opens or copies it. The address reported by
 * the loaded pull request comes first. Otherwise it is built from the binding and its forge, so
 * there can be a link before the details are loaded.
 */
import type { ForgeFields } from '@shared/forge-refs.ts'
import type { PullRequestDetail } from '@shared/pull-requests/records.ts'
import type { PullRequestBinding, PullRequestDiffBinding } from '@shared/workspace/pane-binding-types.ts'
import { computed, type ComputedRef } from 'vue'
import { buildPullRequestWebUrl } from '@/model/pull-requests/forge-web-urls.ts'
import { copyText } from '@/platform/clipboard.ts'
import { openLink } from '@/store/open-link.ts'
import { usePullRequestBindingForgeOrigin } from './usePullRequestBindingForgeOrigin.ts'

type Binding = PullRequestBinding | PullRequestDiffBinding

export const copyLinkToastTexts = {
  successTitle: 'Link copied',
  failureTitle: 'Could not copy the link',
} as const

export function usePullRequestForgeLink(
  binding: () => Binding | null | undefined,
  pullRequest: () => Pick<PullRequestDetail, 'summary'> | null | undefined,
): {
  htmlUrl: ComputedRef<string | null>
  origin: ComputedRef<ForgeFields>
  openOnForge: () => boolean
  copyLink: () => boolean
} {
  const origin = usePullRequestBindingForgeOrigin(binding)
  const htmlUrl = computed(() => {
    const bound = binding()
    // With `||`, an empty `htmlUrl` also leads to the built address, which `??` would not do.
    return (
      pullRequest()?.summary.htmlUrl ||
      (bound ? buildPullRequestWebUrl(bound.repoFullName, bound.number, origin.value) : null)
    )
  })
  return {
    htmlUrl,
    origin,
    // Returns whether there was an address, not whether opening it succeeded, as that isn't
    // awaited.
    openOnForge() {
      if (htmlUrl.value) void openLink(htmlUrl.value)
      return !!htmlUrl.value
    },
    copyLink() {
      if (htmlUrl.value) void copyText(htmlUrl.value, copyLinkToastTexts)
      return !!htmlUrl.value
    },
  }
}
