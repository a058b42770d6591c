import type { GitBranch, GitStash, GitTag } from '@shared/contract/git.ts'
import { findRepository } from './repository.ts'
import { runGit } from './run-git.ts'

const splitLines = (output: string) => output.split('\n').filter(Boolean)
const format = (fields: readonly string[]) => `--format=${fields.join('%00')}`

const BRANCH_FIELDS = [
  '%(refname)',
  '%(symref)',
  '%(HEAD)',
  '%(upstream)',
  '%(upstream:track,nobracket)',
  '%(committerdate:iso-strict)',
  '%(objectname:short)',
  '%(authorname)',
  '%(contents:subject)',
]

function parseBranch(line: string): GitBranch | null {
  const [
    name = '',
    link,
    head,
    followed = '',
    track = '',
    updatedAt = '',
    shortSha = '',
    author = '',
    subject = '',
  ] = line.split('\0')
  // Leaves out a remote's HEAD, which is only a link to another branch.
  if (link) return null
  const kind = name.startsWith('refs/remotes/') ? 'remote' : 'local'
  const shortName = name.replace(/^refs\/(heads|remotes)\//, '')
  // A branch that follows a local one is published nowhere.
  const upstream = followed.startsWith('refs/heads/') ? '' : followed.replace('refs/remotes/', '')
  const count = (word: string) => Number(new RegExp(`${word} (\\d+)`).exec(track)?.[1] ?? 0)
  return {
    name,
    shortName,
    kind,
    current: head === '*',
    ...(kind === 'remote' && { remote: shortName.split('/')[0]! }),
    upstream: upstream || null,
    gone: upstream !== '' && track === 'gone',
    ahead: count('ahead'),
    behind: count('behind'),
    updatedAt,
    shortSha,
    subject,
    author,
  }
}

/** Lists local branches before remote ones, each with the last changed at the top. */
export async function listBranches({ cwd }: { cwd: string }): Promise<GitBranch[]> {
  if (!(await findRepository(cwd))) return []
  const places = ['refs/heads', 'refs/remotes']
  const output = await runGit(cwd, [
    'for-each-ref',
    '--sort=-committerdate',
    format(BRANCH_FIELDS),
    ...places,
  ])
  const branches = splitLines(output).flatMap(line => parseBranch(line) ?? [])
  return ['local', 'remote'].flatMap(kind => branches.filter(branch => branch.kind === kind))
}

export async function listTags({ cwd }: { cwd: string }): Promise<GitTag[]> {
  if (!(await findRepository(cwd))) return []
  const fields = ['%(refname:strip=2)', '%(objectname)', '%(*objectname)', '%(creatordate:iso-strict)']
  const output = await runGit(cwd, [
    'for-each-ref',
    '--sort=-creatordate',
    format([...fields, '%(contents:subject)']),
    'refs/tags',
  ])
  return splitLines(output).map(line => {
    const [name = '', object = '', target = '', createdAt = '', subject = ''] = line.split('\0')
    return { name, targetSha: target || object, annotated: target !== '', subject, createdAt }
  })
}

export async function listStashes({ cwd }: { cwd: string }): Promise<GitStash[]> {
  if (!(await findRepository(cwd))) return []
  const output = await runGit(cwd, ['stash', 'list', '-z', '--format=%H%x00%h%x00%cI%x00%gs'])
  const items = output.split('\0')
  const stashes: GitStash[] = []
  for (let i = 0; i + 3 < items.length; i += 4) {
    const [id = '', shortSha = '', committedAt = '', text = ''] = items.slice(i, i + 4)
    const [, branchName, message] = /^(?:WIP on|On) ([^:]+): ([^]*)$/.exec(text) ?? []
    // An unnamed stash has the subject of the last commit as its text. It isn't used as a name, because the stash would look like
    // that commit.
    const isNamed = !!message && !text.startsWith('WIP on ')
    stashes.push({
      id,
      shortSha,
      committedAt,
      message: isNamed ? message : text,
      branchName: branchName && branchName !== '(no branch)' ? branchName : null,
    })
  }
  return stashes
}
