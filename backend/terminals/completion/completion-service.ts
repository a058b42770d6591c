import { homedir } from 'node:os'
import type {
  TerminalAutocompleteRequest,
  TerminalAutocompleteSuggestion,
  TerminalCommandHistory,
  TerminalCommandHistoryEntry,
  TerminalCommandHistoryQuery,
} from '@shared/contract/terminal-prompt.ts'
import {
  findCommandReplacementStart,
  type BegunName,
  lastCommandWords,
  readBegunName,
} from '@shared/terminals/composer/shell-line.ts'
import { runGit } from '../../git/run-git.ts'
import type { Backend, Service } from '../../service.ts'
import { listProjects } from '../../workspace/app-data.ts'
import { readVariableEnvironment } from '../../settings/settings-service.ts'
import { terminalEnvironment } from '../resolve-command.ts'
import { completeFileName, escapeName, listPrograms } from './file-names.ts'
import { completeHost, completeVariable } from './known-names.ts'
import { createShellCompletion, type ShellName } from './shell-completion.ts'

const FROM_HISTORY = 8
/** How long the shell may take to answer if there are other suggestions. */
const SHELL_MS = 300
/**
 * How long the shell may take if there are no other suggestions. It may have to start first, and to load the completion of a
 * command.
 */
const SHELL_ALONE_MS = 1500
const BRANCH_MS = 1000
/** How long the list of branches is kept. That is enough for typing a command. */
const BRANCHES_LAST_MS = 3000
/** Matches git commands that continue with a branch. `push`, `pull` and `fetch` need the name of a remote first. */
const TAKES_BRANCH =
  /^git\s+(?:(?:checkout|switch|merge|rebase|branch\s+-[dD]|log|diff|cherry-pick|reset|show)\s|(?:push|pull|fetch)\s+(?:-\S+\s+)*[^\s-]\S*\s)/
/** Matches characters after which a new name can begin. A closing quotation mark isn't one of them. */
const BEGINS_NAME = /[\s=:<>(]$/
const BEGINS_VARIABLE = /(?<!\\)\$\{?[A-Za-z_]\w*$/
const TAKES_HOST = /^(?:ssh|scp|sftp|mosh|ssh-copy-id)\s/
const TAKES_FOLDER = /^(?:cd|pushd|rmdir)\s/
/**
 * Matches commands whose next word is a name that only they know, such as a subcommand. Files with the same beginning aren't
 * suggested there.
 */
const TAKES_OWN_NAME = /^(?:cargo|docker|git|make|npm)\s+[\w-]*$/
const SOURCES: Record<string, TerminalAutocompleteSuggestion['source']> = {
  docker: 'docker',
  git: 'git',
  make: 'target',
  ssh: 'ssh',
}

interface CompletionSources {
  backend: Backend
  history: (wanted: TerminalCommandHistoryQuery) => TerminalCommandHistory
  folderOf: (sessionId: string | null) => Promise<string | null>
}
type Suggestions = TerminalAutocompleteSuggestion[]

/** Suggests earlier commands that begin with `begun`. Those from this terminal and its project come first. */
function recall(
  { history }: CompletionSources,
  begun: string,
  request: TerminalAutocompleteRequest,
): Suggestions {
  const { projectId, runtimeKey } = request
  const query = { runtimeKey, projectId, includeGlobal: true, limitPerTier: 100, text: begun }
  const { globalEntries, projectEntries, runtimeEntries } = history(query)
  const near = [...runtimeEntries, ...projectEntries].toSorted((a, b) => b.lastUsedAtMs - a.lastUsedAtMs)
  // A command that failed and was never repeated is probably a mistake, so it comes last.
  const isSlip = ({ exitCode, useCount }: TerminalCommandHistoryEntry) => !!exitCode && useCount === 1
  const commands = [...near, ...globalEntries]
    .toSorted((a, b) => Number(isSlip(a)) - Number(isSlip(b)))
    .map(({ command }) => command)
  return [...new Set(commands)]
    .filter(command => command.startsWith(begun) && command !== begun)
    .slice(0, FROM_HISTORY)
    .map(value => ({ value, source: 'history' }))
}

/** Suggests a script of the project for this folder, if its command begins with `begun`, such as "npm run de". */
function completeScript(
  { backend }: CompletionSources,
  cwd: string,
  begun: string,
  word: string,
): Suggestions {
  const before = begun.slice(0, begun.length - word.length)
  if (!before.trim()) return []
  const groups = listProjects(backend.database.documents).flatMap(({ scriptGroups }) => scriptGroups)
  const found = groups.flatMap(({ scripts }) =>
    scripts.filter(({ command, cwd: own }) => own === cwd && command.startsWith(begun) && command !== begun),
  )
  return found.map(({ command, scriptContent }) => ({
    value: command.slice(before.length),
    ...(scriptContent && { detail: scriptContent }),
    source: 'script',
  }))
}

const REFS = ['for-each-ref', '--sort=-committerdate', '--format=%(refname:short)', 'refs/heads', 'refs/tags']
/** The last list of branches. Starting a git process for each typed letter would slow down the terminal. */
let branchCache: { cwd: string; at: number; names: Promise<string[]> } | null = null
/** Lists branches and tags with a git command that runs no code of the project, such as hooks. */
function readBranches(cwd: string): Promise<string[]> {
  if (branchCache?.cwd === cwd && performance.now() - branchCache.at < BRANCHES_LAST_MS)
    return branchCache.names
  const names = runGit(cwd, REFS, { timeoutMs: BRANCH_MS }).then(
    listed => listed.split('\n').filter(Boolean),
    () => [],
  )
  branchCache = { cwd, at: performance.now(), names }
  return names
}
async function completeBranch(cwd: string, word: string, quote: string): Promise<Suggestions> {
  const names = await readBranches(cwd)
  return names
    .filter(name => name.startsWith(word))
    .map(name => ({ value: escapeName(name, quote), label: name, source: 'git' }))
}

async function completeProgram(word: string): Promise<Suggestions> {
  const names = await listPrograms()
  // Suggests nothing after a complete name, because it is hardly meant as the beginning of another one.
  if (names.includes(word)) return []
  return names
    .filter(name => name.startsWith(word))
    .toSorted((a, b) => a.length - b.length || (a < b ? -1 : 1))
    .map(value => ({ value, source: 'path' }))
}

function readShellNames(
  names: ShellName[],
  begun: string,
  { quote, text }: BegunName,
  word: string,
): Suggestions {
  const words = begun.split(/\s+/)
  const [program, last] = [words[0]!, words.at(-1)!]
  // Suggests nothing after a complete name, because it is hardly meant as the beginning of another one.
  if (names.some(({ name }) => name === last || name === text)) return []
  return names.flatMap(({ detail, name }) => {
    const written = [last, text].find(one => name.startsWith(one))
    if (written === undefined) return []
    const kind = words.length > 1 ? (SOURCES[program] ?? 'tool') : 'alias'
    return {
      value: word + escapeName(name.slice(written.length), quote),
      ...(detail && { detail }),
      source: name.startsWith('-') ? 'flag' : kind,
    }
  })
}

const environmentOf = ({ backend }: CompletionSources) => ({
  ...terminalEnvironment(),
  ...readVariableEnvironment(backend.database.documents),
})

async function listSuggestions(
  sources: CompletionSources,
  shell: ReturnType<typeof createShellCompletion>,
  request: TerminalAutocompleteRequest,
): Promise<Suggestions> {
  const { currentWord, limit, prefix } = request
  const start = findCommandReplacementStart(prefix)
  const begun = prefix.slice(start)
  if (!begun && !request.manual) return []
  const name = readBegunName(prefix)
  if (BEGINS_VARIABLE.test(prefix) && name.quote !== "'")
    return [
      ...recall(sources, begun, request),
      ...completeVariable(environmentOf(sources), currentWord),
    ].slice(0, limit)
  const cwd = (await sources.folderOf(request.sessionId)) ?? homedir()
  const isFirst = lastCommandWords(begun).length <= 1 && !/\s$/.test(begun)
  const isProgram = isFirst && !name.text.includes('/')
  const isName = currentWord !== '' || BEGINS_NAME.test(begun)
  const onlyFolders = TAKES_FOLDER.test(begun)
  const takesOwnName = TAKES_OWN_NAME.test(begun)
  const isFile = isName && !isProgram && (request.manual || !takesOwnName)
  const [programs, hosts, branches, files] = await Promise.all([
    isProgram && currentWord && name.text === currentWord ? completeProgram(currentWord) : [],
    isName && TAKES_HOST.test(begun) ? completeHost(currentWord) : [],
    isName && TAKES_BRANCH.test(begun) ? completeBranch(cwd, currentWord, name.quote) : [],
    isFile ? completeFileName(cwd, name, { word: currentWord, onlyFolders, limit }) : [],
  ])
  const isKnown = !takesOwnName && [programs, hosts, branches, files].some(({ length }) => length)
  const patienceMs = isKnown ? SHELL_MS : SHELL_ALONE_MS
  const names = request.manual && begun ? await shell.ask(cwd, begun, patienceMs) : []
  const offered = readShellNames(names, begun, name, currentWord)
  const without = (list: Suggestions, others: Suggestions) =>
    list.filter(item => !others.some(({ value }) => value === item.value))
  const more = without(offered, files)
  const all = [
    ...recall(sources, begun, request),
    ...completeScript(sources, cwd, begun, currentWord),
    ...hosts,
    ...branches,
    ...programs,
    ...more,
    // If the shell suggests names that aren't files, it knows what fits here. So other files are left out.
    ...(more.length ? without(files, without(files, offered)) : files),
  ]
  const isNew = ({ value }: TerminalAutocompleteSuggestion, index: number) =>
    value !== currentWord && all.findIndex(other => other.value === value) === index
  return all
    .slice(0, limit * 2)
    .filter(isNew)
    .slice(0, limit)
}

/** Suggests how a typed command may continue. If that requires running code of the project, the person has to ask for it. */
export function createTerminalCompletion(sources: CompletionSources): Service {
  const shell = createShellCompletion(sources.backend.folder, () => environmentOf(sources))
  return {
    handlers: {
      list_terminal_autocomplete_suggestions: ({ request }) => listSuggestions(sources, shell, request),
    },
    close: shell.close,
  }
}
