import type { GitChangeKind, GitConflictStatus } from '@shared/contract/git.ts'

export interface StatusEntry {
  path: string
  previousPath: string | null
  stagedKind: GitChangeKind | null
  unstagedKind: GitChangeKind | null
  conflictStatus: GitConflictStatus | null
  /** True for a nested repository, whether it is registered as a submodule or not. */
  isRepository: boolean
  /** Ids of the file's text in the last commit and in the index. */
  headId: string
  indexId: string
}

export interface Status {
  /** The checked-out commit. Null before the first commit. */
  headSha: string | null
  branch: string | null
  upstream: string | null
  /** The upstream, if the remote lacks that branch, as after the merge of a pull request. `upstream` is null then. */
  goneUpstream: string | null
  ahead: number
  behind: number
  entries: StatusEntry[]
}

const KINDS: Record<string, GitChangeKind> = {
  A: 'added',
  C: 'copied',
  D: 'deleted',
  M: 'modified',
  R: 'renamed',
  T: 'typeChanged',
  U: 'unmerged',
}
const CONFLICTS: Record<string, GitConflictStatus> = {
  DD: 'bothDeleted',
  AU: 'addedByUs',
  UD: 'deletedByThem',
  UA: 'addedByThem',
  DU: 'deletedByUs',
  AA: 'bothAdded',
  UU: 'bothModified',
}

export const changeKind = (letter: string): GitChangeKind => KINDS[letter[0]!] ?? 'modified'
const kindOrNone = (letter: string) => (letter === '.' ? null : changeKind(letter))

/** Splits the first `count` fields off a line of the status. The rest is a path, which may contain blanks. */
function cutFields(line: string, count: number): string[] {
  const fields: string[] = []
  let start = 0
  for (let i = 0; i < count; i++) {
    const end = line.indexOf(' ', start)
    fields.push(line.slice(start, end))
    start = end + 1
  }
  return [...fields, line.slice(start)]
}

/** Parses the output of `git status --porcelain=v2 -z --branch`. */
export function parseStatus(output: string): Status {
  const status: Status = {
    headSha: null,
    branch: null,
    upstream: null,
    goneUpstream: null,
    ahead: 0,
    behind: 0,
    entries: [],
  }
  const items = output.split('\0')
  for (let i = 0; i < items.length; i++) {
    const item = items[i]!
    if (item.startsWith('# ')) readHeader(status, item)
    else if (item.startsWith('? ')) {
      const path = item.slice(2)
      status.entries.push({
        path,
        previousPath: null,
        stagedKind: null,
        unstagedKind: 'untracked',
        conflictStatus: null,
        isRepository: path.endsWith('/'),
        headId: '',
        indexId: '',
      })
    } else if (item.startsWith('1 ') || item.startsWith('2 ')) {
      const moved = item.startsWith('2 ')
      const [, xy = '..', submodule = '', , , , headId = '', indexId = '', ...rest] = cutFields(
        item,
        moved ? 9 : 8,
      )
      const previousPath = moved ? items[++i]! : null
      // Git also calls a submodule modified if a build has left new files in it. Nothing of that can be staged or committed.
      const unstaged = submodule === 'S..U' ? '.' : xy[1]!
      if (xy[0] === '.' && unstaged === '.') continue
      status.entries.push({
        path: rest.at(-1)!,
        previousPath,
        stagedKind: kindOrNone(xy[0]!),
        // `git add -N` only announces a file: git doesn't know its text yet.
        unstagedKind: unstaged === 'A' ? 'untracked' : kindOrNone(unstaged),
        conflictStatus: null,
        isRepository: submodule.startsWith('S'),
        headId,
        indexId,
      })
    } else if (item.startsWith('u ')) {
      const fields = cutFields(item, 10)
      status.entries.push({
        path: fields.at(-1)!,
        previousPath: null,
        stagedKind: null,
        unstagedKind: 'unmerged',
        conflictStatus: CONFLICTS[fields[1]!] ?? 'bothModified',
        isRepository: fields[2]!.startsWith('S'),
        headId: fields[8]!,
        indexId: fields[9]!,
      })
    }
  }
  return status
}

function readHeader(status: Status, line: string): void {
  const [, name, value = ''] = cutFields(line, 2)
  if (name === 'branch.oid') status.headSha = value === '(initial)' ? null : value
  if (name === 'branch.head') status.branch = value === '(detached)' ? null : value
  // Git compares the branch with its upstream in the next line, and leaves that out if the upstream is gone. Before the first commit
  // there is nothing to compare.
  if (name === 'branch.upstream') status[status.headSha ? 'goneUpstream' : 'upstream'] = value
  if (name !== 'branch.ab') return
  const [ahead = 0, behind = 0] = value.split(' ').map(count => Math.abs(Number(count)))
  Object.assign(status, { upstream: status.goneUpstream, goneUpstream: null, ahead, behind })
}
