import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { delimiter, dirname, join, resolve } from 'node:path'
import { readProcess } from '@system/processes.ts'
import { sendSignal } from '@system/runs.ts'

const root = resolve(import.meta.dirname, '..', '..')

/** What `npm start` adds to the environment of the application. */
const npmVariables = (path: string): NodeJS.ProcessEnv => ({
  PATH: [join(root, 'node_modules', '.bin'), path].join(delimiter),
  npm_lifecycle_event: 'start',
  npm_config_save_exact: 'true',
  npm_package_json: join(root, 'package.json'),
  INIT_CWD: root,
  NODE: process.execPath,
  COLOR: '0',
  EDITOR: 'vi',
})
/** The environment in which a person starts the application from a terminal. */
export const personVariables = (home: string): NodeJS.ProcessEnv => ({
  ...npmVariables(process.env.PATH ?? ''),
  HOME: home,
  LANG: 'C.UTF-8',
  SHELL: '/bin/bash',
  TERM: 'xterm-256color',
  USER: 'zoe',
})

/**
 * Start-up file of a shell, as people have it: it makes their own programs known, hides new files from strangers, and starts a
 * service that every shell uses, as `ssh-agent` is started.
 */
const STARTS = `export PATH="$HOME/tools/bin:$PATH"
umask 027
[ -e ~/.service ] || { setsid -f sh -c 'echo $$ >> ~/.theirs; exec sleep 3600' >/dev/null 2>&1; touch ~/.service; }
`
const FILES: Record<string, string> = {
  '.profile': '[ -n "$BASH_VERSION" ] && . ~/.bashrc\n',
  '.bashrc': `case $- in *i*) ;; *) return ;; esac\n${STARTS}`,
  '.zshrc': STARTS,
  'Documents/letter.txt': 'Dear Ada\n',
  'tools/bin/own-tool': '#!/bin/sh\necho "own tool"\n',
  // Like on small desktops, the opener waits for the browser that it has started.
  'tools/bin/xdg-open': '#!/bin/sh\nsleep 3600 &\necho "$!" >> ~/.theirs\necho "$1" >> ~/.opened\nwait\n',
}
const THEIRS = '.theirs'

export function makePersonHome(home: string): void {
  for (const [name, text] of Object.entries(FILES)) {
    const path = join(home, name)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, text, { mode: name.startsWith('tools/') ? 0o755 : 0o644 })
  }
}

const readOrNull = (path: string) => {
  try {
    return readFileSync(path, 'utf8')
  } catch {
    return null
  }
}
/**
 * Remembers the person's files. The returned function fails if the application has changed one of them, or has ended a program
 * that isn't its own. It then ends these programs itself.
 */
export function watchPerson(home: string): () => void {
  const read = () => Object.fromEntries(Object.keys(FILES).map(name => [name, readOrNull(join(home, name))]))
  const before = read()
  return () => {
    const pids = (readOrNull(join(home, THEIRS)) ?? '').split('\n').filter(Boolean).map(Number)
    // The id of an ended program may belong to another one by now.
    const running = pids.filter(pid => readProcess(pid)?.name === 'sleep')
    for (const pid of running) sendSignal(pid, 'SIGKILL')
    for (const name of [THEIRS, '.service']) rmSync(join(home, name), { force: true })
    const ended = pids.length - running.length
    if (ended) throw new Error(`The application has ended ${ended} programs of the person.`)
    const after = read()
    const changed = Object.keys(FILES).filter(name => before[name] !== after[name])
    if (changed.length)
      throw new Error(`The application has changed files of the person: ${changed.join(', ')}`)
  }
}
