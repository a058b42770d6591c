/** Where pull requests live on the web. Addresses of other forges are told by the forge itself. */
const PULL_REQUEST =
  /^https?:\/\/[^/]+\/[^?#]+\/(?:pull|pulls|pull-requests|pullrequest|merge_requests)\/\d+(?:[/?#]|$)/

export const isPullRequestAddress = (url: string): boolean => PULL_REQUEST.test(url)

/** Marks the links that a middle click can open in a tab of their own. */
export function markPaneOpenLinks(root: Element): void {
  for (const anchor of root.querySelectorAll('a'))
    if (anchor.hasAttribute('data-task-ref') || isPullRequestAddress(anchor.getAttribute('href') ?? ''))
      anchor.setAttribute('data-pane-open', '')
}
