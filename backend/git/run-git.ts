import { execFile } from 'node:child_process'

const MAX_OUTPUT = 256 * 1024 * 1024

export class GitError extends Error {}

/** Runs git without a shell, a question or a translated word, and gives its output. */
export function runGit(cwd: string, args: readonly string[], timeoutMs = 60_000): Promise<string> {
  const env = { ...process.env, GIT_TERMINAL_PROMPT: '0', GIT_OPTIONAL_LOCKS: '0', LC_ALL: 'C.UTF-8' }
  return new Promise((done, reject) =>
    execFile(
      'git',
      args,
      { cwd, env, maxBuffer: MAX_OUTPUT, timeout: timeoutMs },
      (error, stdout, stderr) => {
        if (!error) return done(stdout)
        if ((error as NodeJS.ErrnoException).code === 'ENOENT')
          return reject(
            new GitError('Git was not found, or the folder is gone. Install Git or check the folder.'),
          )
        const reason = stderr
          .split('\n')
          .map(line => line.replace(/^(fatal|error): /, '').trim())
          .find(Boolean)
        reject(new GitError(reason ?? error.message))
      },
    ),
  )
}
