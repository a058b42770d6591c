import { LineSplitter } from '@shared/backend-frames.ts'
import { type GitReply, type GitRequest, createGitTasks } from './git-tasks.ts'

/** The small process that runs git. */
export function serveGit(): void {
  const write = (reply: GitReply) => process.stdout.write(`${JSON.stringify(reply)}\n`)
  const tasks = createGitTasks(changed => write({ changed }))
  const lines = new LineSplitter(line => {
    const { id, name, args } = JSON.parse(line) as GitRequest
    const task = tasks[name] as (given: unknown) => Promise<unknown>
    task(args).then(
      result => write({ id, result }),
      (error: Error) => write({ id, error: error.message }),
    )
  })
  process.stdin.on('data', chunk => lines.push(chunk))
  process.stdin.on('end', () => process.exit(0))
}
