/** Matches URLs of pull requests on the known forges. */
const PULL_REQUEST =
  /^https?:\/\/[^/]+\/[^?#]+\/(?:pull|pulls|pull-requests|pullrequest|merge_requests)\/\d+(?:[/?#]|$)/

export const isPullRequestAddress = (url: string): boolean => PULL_REQUEST.test(url)

/** Marks links that a middle click opens in a new tab of the workspace. */
export function markPaneOpenLinks(root: Element): void {
  for (const anchor of root.querySelectorAll('a'))
    if (anchor.hasAttribute('data-task-ref') || isPullRequestAddress(anchor.getAttribute('href') ?? ''))
      anchor.setAttribute('data-pane-open', '')
}
