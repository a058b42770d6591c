/*
 * Checks how pull request URLs, typed references and closing keywords are parsed, how forge links
 * are built and how paths are shortened. The URL and reference cases share one list of forges,
 * whose contents and order decide some of the expected results. The cases keep no state between
 * them.
 */
import { expect, it } from 'vitest'
import { buildForgeLink } from './forge-links.ts'
import { shortenPath } from './formatters.ts'
import { parsePullRequestUrl } from './pull-request-urls.ts'
import { parseClosingIssueReferences, parsePullRequestReference } from './references.ts'

const gitlab = { forge: 'gitlab', instance: 'git.acme.dev' }
/**
 * Shares its host with the gitea forge in the list below, so the URL under acme.dev/git must give
 * "group/project" and not "git/group/project".
 */
const below = { forge: 'gitlab', instance: 'acme.dev/git' }
const azure = { forge: 'azure-devops', instance: 'dev.azure.com' }
const origins = [{}, { forge: 'gitea', instance: 'acme.dev' }, gitlab, below, azure]

it.each([
  ['https://www.github.com/owner/repo/pull/12/files?x#y', 'owner/repo', 12],
  ['https://git.acme.dev/group/sub/project/-/merge_requests/7', 'group/sub/project', 7],
  ['https://acme.dev/git/group/project/-/merge_requests/7', 'group/project', 7],
  [
    'https://dev.azure.com/org/B%C3%BCcher%20%D1%87%D0%B0%D0%B9/_git/repo/pullrequest/5',
    'org/Bücher чай/repo',
    5,
  ],
  ['https://github.com/owner/repo/pull/0', null, 0],
  ['https://github.com/owner/repo/pull/12a', null, 0],
  ['https://github.com/../repo%2F..%2Fx/pull/1', null, 0],
  ['https://git.acme.dev/-/merge_requests/7', null, 0],
  ['https://elsewhere.dev/owner/repo/pull/12', null, 0],
  ['orvo://owner/repo/pull/12', null, 0],
])('parsePullRequestUrl finds the repository and number in %s', (address, repoFullName, number) => {
  const found = parsePullRequestUrl(address, origins)
  // A rejected URL gives null on both sides, so the 0 in those rows is never compared.
  expect(found && [found.repoFullName, found.number]).toEqual(repoFullName && [repoFullName, number])
})

// The mark outranks the preferred forge: "#" doesn't fit gitlab, so the default forge is taken and
// its fields are omitted. Without a preference, "!" takes the first origin that writes it, which
// is why gitlab must stand before the one below a path.
it.each([
  ['acme/widgets#12', gitlab, { repoFullName: 'acme/widgets', number: 12 }],
  ['group/sub/project!7', undefined, { ...gitlab, repoFullName: 'group/sub/project', number: 7 }],
  ['project!7', gitlab, null],
  ['acme/widgets#0', undefined, null],
])('%s, with %o preferred, refers to %o', (text, preferred, reference) =>
  expect(parsePullRequestReference(text, { origins, preferred })).toEqual(reference),
)
it('"!" is no reference on a forge that writes "#"', () =>
  expect(parsePullRequestReference('acme/widgets!12')).toBeNull())

// The last "fixes #3" resolves to acme/widgets#3 again and is dropped; the order is that of first
// mention.
it('lists each issue that a description closes once', () =>
  expect(parseClosingIssueReferences('Fixes #3, closes other/repo#3 and fixes #3', 'acme/widgets')).toEqual([
    { repoFullName: 'acme/widgets', number: 3 },
    { repoFullName: 'other/repo', number: 3 },
  ]))

it('buildForgeLink never links to the default forge for a repository on another', () => {
  expect(buildForgeLink({ links: {} }, 'issue', { repoFullName: 'a/b', number: 1 })).toBeNull()
  const links = { commit: 'https://git.acme.dev/{owner}/{name}/-/commit/{sha}' }
  // A placeholder inside the repository's name must stay as it is, and only the template's own
  // {sha} becomes "abc".
  expect(buildForgeLink({ links }, 'commit', { repoFullName: 'group/{sha}/project', sha: 'abc' })).toBe(
    'https://git.acme.dev/group/{sha}/project/-/commit/abc',
  )
})

// Keeping "inline/" as well would make the first result 45 characters long, one too many. With a
// limit of 3 there is no room for dots before the ending.
it.each([
  [
    'docs/guides/review/threads/inline/review-thread-layout-notes.md',
    44,
    'docs/.../review-thread-layout-notes.md',
  ],
  [
    'packages/long-package-name/src/features/deeply/nested/readme.md',
    44,
    'packages/.../deeply/nested/readme.md',
  ],
  ['a-long-file-name.ts', 3, '.ts'],
  ['a-long-file-name.ts', 10, '...name.ts'],
])('shortens %s to %i characters', (path, max, short) => expect(shortenPath(path, max)).toBe(short))
