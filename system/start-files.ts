import { readdirSync, readFileSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, dirname, isAbsolute, join } from 'node:path'
import { inflateSync } from 'node:zlib'
import { findOwnShell } from './shells.ts'

type Environment = Readonly<Record<string, string | undefined>>

const words = (text: string): readonly string[] => text.trim().split(/\s+/)
/** The files that each shell reads at its start, and folders with such files. */
const START_FILES: Readonly<Record<string, readonly string[]>> = {
  bash: words('/etc/profile /etc/bash.bashrc ~/.profile ~/.bash_profile ~/.bash_login ~/.bashrc'),
  zsh: words(`
    /etc/zshenv /etc/zprofile /etc/zshrc /etc/zsh
    $ZDOTDIR/.zshenv $ZDOTDIR/.zprofile $ZDOTDIR/.zshrc $ZDOTDIR/.zlogin
  `),
  fish: words(`
    /etc/fish/config.fish /etc/fish/conf.d
    $XDG_CONFIG_HOME/fish/config.fish $XDG_CONFIG_HOME/fish/conf.d $XDG_CONFIG_HOME/fish/fish_variables
  `),
}
/**
 * Folders and files in which version managers and direnv store their settings and installed versions. A change there may change
 * the environment of new terminals. On macOS, installers write to /etc/paths.d.
 */
const OF_TOOLS = words(`
  /etc/paths.d ~/.condarc ~/.tool-versions
  $ASDF_DATA_DIR/installs
  $FNM_DIR/aliases $FNM_DIR/node-versions
  $MISE_DATA_DIR/installs $XDG_CONFIG_HOME/mise $XDG_STATE_HOME/mise/trusted-configs
  $NVM_DIR/alias $NVM_DIR/versions/node
  $PYENV_ROOT/version $PYENV_ROOT/versions
  $XDG_CONFIG_HOME/direnv $XDG_DATA_HOME/direnv/allow
`)
/** Values that programs assume for these variables if they aren't set. */
const USUAL: Environment = {
  ASDF_DATA_DIR: '~/.asdf',
  FNM_DIR: '~/.local/share/fnm',
  MISE_DATA_DIR: '~/.local/share/mise',
  NVM_DIR: '~/.nvm',
  PYENV_ROOT: '~/.pyenv',
  XDG_CONFIG_HOME: '~/.config',
  XDG_DATA_HOME: '~/.local/share',
  XDG_STATE_HOME: '~/.local/state',
  ZDOTDIR: '~',
}
/** The files by which a folder, or one around it, chooses versions and variables. */
const OF_FOLDERS = words(`
  .config/mise .env .envrc .java-version .mise.local.toml .mise.toml .node-version .nvmrc .python-version .ruby-version
  .sdkmanrc .tool-versions .venv environment.yml mise.local.toml mise.toml package.json
`)

/** Matches paths that a line of a start-up file reads, as in `source ~/.aliases` and `for file in ~/.bashrc.d/*`. */
const READS = /(?:^|[\s;&|({`\\])(?:\.|source|cat|in|<)\s*["']?((?:~|\$\{?\w+\}?)?\/[^\s"';&|)`]*)/gm
const MAX_BYTES = 1024 * 1024
const MAX_NAMED = 300

/** Replaces a variable at the start of a path, and `~`, as a shell does. */
const expand = (path: string, env: Environment): string =>
  path
    .replace(/^\$\{?(\w+)\}?/, (_, name: string) => env[name] || USUAL[name] || '')
    .replace(/^~/, () => homedir())

const around = (folder: string): string[] =>
  dirname(folder) === folder ? [folder] : [folder, ...around(dirname(folder))]
/** Direnv tells on which files its variables depend. */
function watchedByDirenv({ DIRENV_WATCHES }: Environment): string[] {
  try {
    const watched = JSON.parse(String(inflateSync(Buffer.from(DIRENV_WATCHES ?? '', 'base64url')))) as {
      path?: string
      Path?: string
    }[]
    return watched.flatMap(({ path, Path }) => path ?? Path ?? [])
  } catch {
    return []
  }
}

/** Lists what a folder holds, or the files that a start-up file reads. */
function listNamed(file: string, env: Environment): string[] {
  const info = statSync(file)
  if (info.isDirectory()) return readdirSync(file).map(name => join(file, name))
  if (!info.isFile() || info.size > MAX_BYTES) return []
  const paths = [...readFileSync(file, 'utf8').matchAll(READS)].map(([, path]) => expand(path!, env))
  return (
    paths
      // A pattern such as `conf.d/*.sh` stands for the files of the folder.
      .map(path => (/[*?[]/.test(basename(path)) ? dirname(path) : path))
      .filter(path => isAbsolute(path) && !/[*?[]/.test(path) && !/^\/(dev|proc)\//.test(path))
  )
}
/** Adds a start-up file, or a folder with such files, and all files that these read in turn. */
function addNamed(file: string, env: Environment, found: Set<string>, limit: number, isInside = false): void {
  if (found.size > limit || found.has(file)) return
  found.add(file)
  try {
    const isFolder = statSync(file).isDirectory()
    // Leaves out the contents of folders within a folder. An installed version of Node.js, for example, has thousands of files.
    if (isFolder && isInside) return
    for (const path of listNamed(file, env)) addNamed(path, env, found, limit, isFolder)
  } catch {
    // The file is missing or can't be read. It stays in the list, because that may change.
  }
}

/** Lists the files on which the environment of a new terminal in a folder depends. `env` is that environment, as far as it is known. */
export function listStartFiles(folder: string, env: Environment): string[] {
  const found = new Set(around(folder).flatMap(above => OF_FOLDERS.map(name => join(above, name))))
  for (const file of watchedByDirenv(env)) found.add(file)
  const limit = found.size + MAX_NAMED
  const known = [...(START_FILES[basename(findOwnShell(env))] ?? ['~/.profile']), ...OF_TOOLS]
  for (const name of known) addNamed(expand(name, env), env, found, limit)
  return [...found]
}

/** Of a `package.json`, only the wanted versions of Node.js count, because the file changes with each installed package. */
const ENGINES = /"engines"\s*:\s*\{[^}]*\}/
function describe(file: string): string {
  try {
    if (basename(file) === 'package.json') return ENGINES.exec(readFileSync(file, 'utf8'))?.[0] ?? ''
    const { ino, mtimeMs, size } = statSync(file)
    return `${ino} ${mtimeMs} ${size}`
  } catch {
    return ''
  }
}
/** Returns a text that differs from the last one if any of the files has changed since. */
export const describeFiles = (files: readonly string[]): string => files.map(describe).join('\n')
