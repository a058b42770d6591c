import { worktreeEnvId } from '@shared/project-envs.ts'
import { createScriptBinding } from '@shared/workspace/pane-binding-factories.ts'
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { plainOutput } from '../../terminals/plain-output.ts'
import { findScriptOwner } from '../../workspace/templates/binding-project.ts'
import { type NodeContext, StepStopped } from '../run-context.ts'

const MAX_LOG = 100_000

export async function readLog({ invoke }: NodeContext, key: string): Promise<string> {
  const { seedBase64 } = await invoke('read_terminal_log', { key })
  const log = plainOutput(Buffer.from(seedBase64, 'base64').toString())
  return log.length > MAX_LOG ? `[Orvo has kept only the end of this output.]\n${log.slice(-MAX_LOG)}` : log
}

/** Remembers which programs in terminals have ended, because one may end before anybody waits for it. */
function listenForExits({ backend }: NodeContext) {
  const exits = new Map<string, number | null>()
  let tell = () => {}
  const stop = backend.onEvent('session:exit', ({ sessionId, code }) => {
    exits.set(sessionId, code)
    tell()
  })
  return {
    stop,
    async exitOf(sessionId: string): Promise<number | null> {
      while (!exits.has(sessionId)) await new Promise<void>(resolve => (tell = resolve))
      return exits.get(sessionId)!
    },
  }
}
/** Resolves when all steps have ended that run a script, by the key of its terminal. */
const turns = new Map<string, Promise<unknown>>()
/**
 * Runs steps with the same script one after the other. The script has only one terminal, so two steps at once would wait for the
 * same run.
 */
export async function inTurn<T>({ onKill }: NodeContext, key: string, work: () => Promise<T>): Promise<T> {
  const before = turns.get(key)
  let end = () => {}
  const own = new Promise<void>(resolve => (end = resolve))
  const all = Promise.all([before, own])
  turns.set(key, all)
  try {
    if (before)
      await new Promise((resolve, reject) => {
        onKill(() => reject(new Error('It was ended before the script’s last run was over.')))
        void before.then(resolve)
      })
    return await work()
  } finally {
    end()
    if (turns.get(key) === all) turns.delete(key)
  }
}

/**
 * Starts a program in a terminal and waits for its end. `formerId` is the session that ran there before. If `start` returns the
 * same one, the program was running already, and this run must not stop it.
 */
export async function waitForSession(
  context: NodeContext,
  start: () => Promise<{ key: string; sessionId: string | null }>,
  formerId: string | null = null,
): Promise<number | null> {
  const exits = listenForExits(context)
  try {
    const { key, sessionId } = await start()
    if (!sessionId) throw new Error('It could not be started.')
    context.note({ runtimeTarget: { kind: 'terminalSession', key } })
    const left = new Promise<null>(resolve =>
      context.onKill(() => {
        if (context.signal.aborted && sessionId === formerId) resolve(null)
        else void context.invoke('stop_session', { sessionId })
      }),
    )
    const exitCode = await Promise.race([exits.exitOf(sessionId), left])
    context.signal.throwIfAborted()
    const { displayStatus } =
      (await context.invoke('list_pane_statuses', null)).find(one => one.key === key) ?? {}
    // The status is "running" if the person has stopped the program and started it again.
    if (exitCode !== 0 && (displayStatus === 'stopped' || displayStatus === 'running'))
      throw new StepStopped('It was stopped.')
    return exitCode
  } finally {
    exits.stop()
  }
}

/** Returns the binding of the step's script. Each worktree has a terminal of its own for it. */
export async function scriptBinding(context: NodeContext<'scriptId'>): Promise<PaneBinding> {
  const { scriptId } = context.node.data
  if (typeof scriptId !== 'string' || !scriptId) throw new Error('No script is chosen for this step.')
  const project = findScriptOwner(context.projects(), scriptId)
  if (!project) throw new Error('The script of this step no longer exists.')
  const binding = createScriptBinding(scriptId)
  const folder = context.folderOf(project)
  if (folder === project.path) return binding
  const worktrees = await context.invoke('list_git_worktrees', { cwd: project.path })
  const worktree = worktrees.find(known => [known.folder, known.path].includes(folder))
  if (!worktree) throw new Error(`The worktree ${folder} no longer exists.`)
  return { ...binding, envId: worktreeEnvId(worktree.path), envRootPath: folder }
}
