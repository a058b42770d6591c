import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { personEnvironment } from '@system/person-environment.ts'
import { inheritedVariables, readShellEnvironment, type ShellEnvironment } from '@system/shell-environment.ts'
import { describeFiles, listStartFiles } from '@system/start-files.ts'
import { whenAnswering } from './answering-folders.ts'
import { findUntrusted } from './git/trust.ts'
import { shareEnvironment } from './own-process.ts'

/** A question to the person's shell for its environment in a folder, with the answer for as long as that holds. */
interface Question {
  answer: Promise<ShellEnvironment | null>
  /** How many programs wait for the answer. */
  waiting: number
  stop: () => void
  /** Tells if a file or variable has changed from which the answer came. Always false while there is no answer. */
  isOld: () => boolean
}
const questions = new Map<string, Question>()

/**
 * Returns a text that changes with everything from which an answer comes: start-up files, and the environment with which Orvo was
 * started.
 */
const describe = (files: readonly string[]): string =>
  describeFiles(files) +
  JSON.stringify(
    Object.entries(personEnvironment(environmentBeforeShell())).toSorted(([one], [other]) =>
      one < other ? -1 : 1,
    ),
  )

function ask(folder: string): Question {
  const known = questions.get(folder)
  if (known && !known.isOld()) return known
  const stopping = new AbortController()
  const { signal } = stopping
  const question: Question = {
    answer: read(),
    waiting: 0,
    stop() {
      questions.delete(folder)
      stopping.abort()
    },
    isOld: () => false,
  }
  async function read(): Promise<ShellEnvironment | null> {
    const given = environmentBeforeShell()
    const files = listStartFiles(folder, given)
    const before = describe(files)
    const found = await readShellEnvironment(folder, given, { mayLoad: folder !== homedir(), signal })
    if (!found && !signal.aborted)
      console.warn(
        `[environment] ${given.SHELL} tells nothing in ${folder}. Its start-up files may end it, or hang.`,
      )
    // The shell may have read a file before it was changed.
    const isOld = describe(files) !== before
    const all = listStartFiles(folder, { ...given, ...found?.variables })
    const current = describe(all)
    question.isOld = () => isOld || describe(all) !== current
    return found
  }
  questions.set(folder, question)
  return question
}

/** Waits for the shell's environment in a folder. If all who wait give up, the shell is ended: its start may hang. */
async function find(folder: string, signal?: AbortSignal): Promise<ShellEnvironment | null> {
  // Shells of Windows aren't asked, so programs there get the environment with which Orvo was started.
  if (process.platform === 'win32') return null
  // Looking for the folder's files on a lost network disk would block this process.
  await whenAnswering(folder)
  signal?.throwIfAborted()
  if (!existsSync(folder)) return null
  const question = ask(folder)
  question.waiting++
  await (signal ? Promise.race([question.answer, once(signal, 'abort')]) : question.answer)
  if (!--question.waiting && signal?.aborted) question.stop()
  signal?.throwIfAborted()
  return await question.answer
}

/** Variables that Orvo has taken over from the person's shell, with their values since then and before. */
const former = new Map<string, { now: string | undefined; before: string | undefined }>()
/**
 * The environment without what the shell has changed. New terminals get this one, because their shells read the start-up files
 * themselves, and some of these do nothing the second time.
 */
export function environmentBeforeShell(): NodeJS.ProcessEnv {
  const unchanged = [...former].filter(([name, { now }]) => process.env[name] === now)
  return { ...process.env, ...Object.fromEntries(unchanged.map(([name, { before }]) => [name, before])) }
}

/** Returns what has to change in Orvo's own environment to make it another one. Undefined removes a variable. */
function changesTo(variables: Readonly<Record<string, string>>): NodeJS.ProcessEnv {
  const names = new Set([...Object.keys(inheritedVariables(process.env)), ...Object.keys(variables)])
  const changed = [...names].filter(name => process.env[name] !== variables[name])
  return Object.fromEntries(changed.map(name => [name, variables[name]]))
}

let taken: ShellEnvironment | null = null
/**
 * Takes over the environment of a new terminal outside of all projects, so that Orvo itself finds the person's programs and reaches the
 * network as these do. False if the person's shell doesn't tell it.
 */
export async function learnOwnEnvironment(): Promise<boolean> {
  const found = await find(homedir())
  if (found && found !== taken) {
    taken = found
    const variables = changesTo(found.variables)
    const given = environmentBeforeShell()
    for (const [name, now] of Object.entries(variables)) former.set(name, { now, before: given[name] })
    const told = Object.entries(variables).map(([name, value]) => [name, value ?? null] as const)
    shareEnvironment({ variables: Object.fromEntries(told), umask: found.umask })
  }
  return found !== null
}

/**
 * Returns what a new terminal in a folder would have now, as changes to Orvo's own environment: versions of tools that the folder
 * chooses, variables of its `.envrc`, and all that the person has changed since Orvo started. Undefined removes a variable. Every
 * program that Orvo starts in a folder gets this. Call it only where the person trusts the files: start-up files could run some.
 */
export async function environmentOf(folder: string, signal?: AbortSignal): Promise<NodeJS.ProcessEnv> {
  const [found] = await Promise.all([find(folder, signal), learnOwnEnvironment()])
  return found ? changesTo(found.variables) : {}
}
let preparing: Promise<unknown> = Promise.resolve()
const toPrepare = new Set<string>()
/**
 * Asks for a folder's environment ahead, so that no program has to wait for it. One folder after the other, because shells may start
 * slowly, and Orvo shows several folders when it starts. Where the person doesn't trust the files yet, start-up files could run some.
 */
export function prepareEnvironment(folder: string): void {
  if (toPrepare.has(folder)) return
  toPrepare.add(folder)
  async function prepare(): Promise<void> {
    const isKnown = questions.get(folder)?.isOld() === false
    if (!isKnown && !(await findUntrusted(folder))) await find(folder)
  }
  // The others don't wait for a network disk that was lost.
  void whenAnswering(folder).then(() => {
    preparing = preparing
      .then(prepare)
      // A program that starts there asks again, and gets the error.
      .catch(() => {})
      .finally(() => toPrepare.delete(folder))
  })
}

/** Question of the git process for a folder's environment. The backend answers it, so that each shell is asked only once. */
interface GitQuestion {
  environmentIn: string
}
type Ask = (question: unknown) => Promise<unknown>
let askBackend: Ask | undefined
export function askForEnvironmentBy(ask: Ask): void {
  askBackend = ask
}
/** Works like `environmentOf`, also in the git process. */
export async function environmentForGit(folder: string): Promise<NodeJS.ProcessEnv> {
  if (!askBackend) return await environmentOf(folder)
  const question: GitQuestion = { environmentIn: folder }
  const changes = (await askBackend(question)) as [string, string | null][]
  return Object.fromEntries(changes.map(([name, value]) => [name, value ?? undefined]))
}
/** Answers a `GitQuestion` in the backend, and leaves other questions to `answerOther`. */
export const answerAboutEnvironment =
  (answerOther: Ask): Ask =>
  async question => {
    const { environmentIn } = question as Partial<GitQuestion>
    if (environmentIn === undefined) return await answerOther(question)
    return Object.entries(await environmentForGit(environmentIn)).map(([name, value]) => [
      name,
      value ?? null,
    ])
  }
