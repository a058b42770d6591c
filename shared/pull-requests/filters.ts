/** The lists of a project's pull requests, in the order in which they are shown. */
export const PULL_REQUEST_FILTERS = ['reviewRequested', 'assigned', 'yours', 'allOpen'] as const
export type PullRequestFilter = (typeof PULL_REQUEST_FILTERS)[number]
