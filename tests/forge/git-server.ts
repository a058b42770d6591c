import { execFile, spawn } from 'node:child_process'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { promisify } from 'node:util'

const run = promisify(execFile)
const WHO = {
  GIT_AUTHOR_NAME: 'Stand-in',
  GIT_AUTHOR_EMAIL: 'forge@example.test',
  GIT_COMMITTER_NAME: 'Stand-in',
  GIT_COMMITTER_EMAIL: 'forge@example.test',
}
const environment = () => ({ ...process.env, ...WHO })

export type MergeMethod = 'merge' | 'squash' | 'rebase'
export interface ChangedFile {
  kind: string
  path: string
  previousPath?: string
  additions: number
  deletions: number
}
type Side = 'LEFT' | 'RIGHT'
type ShownRange = Record<Side, [first: number, last: number]>

const HUNK = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/gm

/** The repository of a simulated forge, with real merges. */
export class BareRepository {
  /** Results for pairs of commits, which never change. */
  private readonly known = new Map<string, Promise<unknown>>()

  constructor(readonly folder: string) {}

  async git(...args: string[]): Promise<string> {
    const { stdout } = await run('git', ['-C', this.folder, ...args], { env: environment(), maxBuffer: 1e8 })
    return stdout.trim()
  }
  private once<T>(key: string, read: () => Promise<T>): Promise<T> {
    const found = this.known.get(key) ?? read()
    this.known.set(key, found)
    return found as Promise<T>
  }
  shaOf(ref: string): Promise<string | null> {
    return this.git('rev-parse', '--verify', '--quiet', `${ref}^{commit}`).catch(() => null)
  }
  async heads(): Promise<Map<string, string>> {
    const lines = await this.git('for-each-ref', '--format=%(refname:lstrip=2) %(objectname)', 'refs/heads')
    return new Map(
      lines
        .split('\n')
        .filter(Boolean)
        .map(line => line.split(' ') as [string, string]),
    )
  }
  updateRefs(lines: readonly string[]): Promise<void> {
    return new Promise((done, reject) => {
      const child = execFile('git', ['-C', this.folder, 'update-ref', '--stdin'], error =>
        error ? reject(error) : done(),
      )
      child.stdin!.end(`${lines.join('\n')}\n`)
    })
  }
  mergeBase(a: string, b: string): Promise<string> {
    return this.once(`base ${a} ${b}`, () => this.git('merge-base', a, b))
  }
  countCommits(base: string, head: string): Promise<number> {
    return this.once(`count ${base} ${head}`, async () =>
      Number(await this.git('rev-list', '--count', `${base}..${head}`)),
    )
  }
  /** The tree of files that a merge would give; null if there are conflicts. */
  mergedTree(base: string, head: string): Promise<string | null> {
    return this.once(`tree ${base} ${head}`, () =>
      this.git('merge-tree', '--write-tree', base, head).then(
        output => output.split('\n')[0]!,
        () => null,
      ),
    )
  }
  /** The new commit on the branch; null if there are conflicts. */
  async merge(branch: string, head: string, method: MergeMethod, message: string): Promise<string | null> {
    const base = (await this.shaOf(`refs/heads/${branch}`))!
    const tree = await this.mergedTree(base, head)
    if (!tree) return null
    const commit =
      method === 'rebase'
        ? await this.replay(base, head)
        : await this.git(
            'commit-tree',
            tree,
            '-p',
            base,
            ...(method === 'merge' ? ['-p', head] : []),
            '-m',
            message,
          )
    await this.git('update-ref', `refs/heads/${branch}`, commit, base)
    return commit
  }
  private async replay(base: string, head: string): Promise<string> {
    const list = (await this.git('rev-list', '--reverse', '--no-merges', `${base}..${head}`)).split('\n')
    const place = `${this.folder}/replay-${process.hrtime.bigint()}`
    await this.git('worktree', 'add', '--quiet', '--detach', place, base)
    try {
      const options = { cwd: place, env: environment() }
      for (const sha of list.filter(Boolean)) await run('git', ['cherry-pick', '--allow-empty', sha], options)
      return (await run('git', ['rev-parse', 'HEAD'], options)).stdout.trim()
    } finally {
      await this.git('worktree', 'remove', '--force', place)
    }
  }
  files(base: string, head: string): Promise<ChangedFile[]> {
    return this.once(`files ${base} ${head}`, async () => {
      const range = `${await this.mergeBase(base, head)}..${head}`
      const [names, counts] = await Promise.all([
        this.git('diff', '--name-status', '-M', range),
        this.git('diff', '--numstat', '-M', range),
      ])
      const numbers = counts.split('\n').map(line => line.split('\t').map(Number))
      return names
        .split('\n')
        .filter(Boolean)
        .map((line, i) => {
          const [kind = '', ...paths] = line.split('\t')
          const [additions = 0, deletions = 0] = numbers[i]!
          return {
            kind: kind[0]!,
            path: paths.at(-1)!,
            previousPath: paths.length > 1 ? paths[0] : undefined,
            additions: additions || 0,
            deletions: deletions || 0,
          }
        })
    })
  }
  /** Lines that are visible in the forge's diff; only these can have comments. */
  async shownLines(base: string, head: string, path: string): Promise<ShownRange[]> {
    const diff = await this.git('diff', '-U3', `${await this.mergeBase(base, head)}..${head}`, '--', path)
    return [...diff.matchAll(HUNK)].map(([, oldStart, oldCount = 1, newStart, newCount = 1]) => ({
      LEFT: [Number(oldStart), Number(oldStart) + Number(oldCount) - 1],
      RIGHT: [Number(newStart), Number(newStart) + Number(newCount) - 1],
    }))
  }
  /** New position of a line from an earlier commit; null if it was changed since. */
  async moveLine(from: string, to: string, path: string, line: number): Promise<number | null> {
    if (from === to) return line
    const diff = await this.once(`moved ${from} ${to} ${path}`, () =>
      this.git('diff', '-U0', from, to, '--', path),
    )
    let shift = 0
    for (const [, at, was = 1, , now = 1] of diff.matchAll(HUNK)) {
      const first = Number(at)
      const count = Number(was)
      if (line >= first && line < first + count) return null
      if (line > first + count - 1) shift += Number(now) - count
    }
    return line + shift
  }
}

export const isGitRequest = (path: string) => /(\.git|\/_git\/[^/]+)\/(info\/refs|git-[a-z-]+)$/.test(path)

export function serveGit(
  root: string,
  request: IncomingMessage,
  response: ServerResponse,
  user?: string,
): void {
  const url = new URL(request.url!, 'http://stand-in')
  const child = spawn('git', ['http-backend'], {
    env: {
      ...process.env,
      GIT_PROJECT_ROOT: root,
      GIT_HTTP_EXPORT_ALL: '1',
      PATH_INFO: decodeURIComponent(url.pathname),
      QUERY_STRING: url.search.slice(1),
      REQUEST_METHOD: request.method,
      CONTENT_TYPE: request.headers['content-type'] ?? '',
      HTTP_CONTENT_ENCODING: request.headers['content-encoding'] ?? '',
      GIT_PROTOCOL: String(request.headers['git-protocol'] ?? ''),
      ...(user && { REMOTE_USER: user }),
    },
    stdio: ['pipe', 'pipe', 'ignore'],
  })
  child.stdin.on('error', () => {})
  request.pipe(child.stdin)
  let head = Buffer.alloc(0)
  child.stdout.on('data', function readHead(chunk: Buffer) {
    head = Buffer.concat([head, chunk])
    const end = head.indexOf('\r\n\r\n')
    if (end < 0) return
    child.stdout.off('data', readHead)
    const lines = head.subarray(0, end).toString().split('\r\n')
    const headers = Object.fromEntries(lines.map(line => line.split(/: (.*)/s)))
    response.writeHead(Number(headers.Status?.split(' ')[0] ?? 200), headers)
    response.write(head.subarray(end + 4))
    child.stdout.pipe(response)
  })
}
