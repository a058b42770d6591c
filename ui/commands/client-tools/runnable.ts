/*
 * Runs, restarts and stops scripts for an agent, and asks first if this ends something or if the
 * agent may not run commands unasked. Each tool joins a `Find` function with an action. `asks`
 * uses both to create the question, and `agreedPanes` uses both again in the handler. With a
 * confirmation, the handler gets the panes that were agreed on; without one, it searches again and
 * throws if a reason to ask has come up since. `RUNS`, `STOPS` and `RESTARTS` are compared by
 * identity, so they must be passed on as they are, not copied.
 */
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { getBindingScriptId } from '@shared/workspace/pane-bindings.ts'
import type { Fields } from '@/model/ai/tool-values.ts'
import { listRunnablePanes } from '@/model/workspace/panes/pane-lookups.ts'
import type { Velmora } from '@/store/useVelmora.ts'
import type { ClientToolContext, ToolAction } from '@/store/assistant/client-tool-context.ts'
import { hasRemoteControlPermission } from '@/store/mobile/remote-permissions.ts'
import { commandOf, confirmedPanes, confirmPanes } from './pane-consent.ts'
import {
  targetActiveTab,
  findInputPane,
  findInputTab,
  targetInputPane,
  isRunning,
  type PaneOfTab,
  requireText,
  runsSomething,
} from './shared.ts'

/**
 * Also used for a restart if nothing runs yet. The question then says "Run", because there is
 * nothing to end.
 */
const RUNS = {
  verb: 'Run',
  effect: () => 'This agent has to ask before it runs a command on this computer.',
}
const STOPS = {
  verb: 'Stop',
  // With `dev` and `api` running, this gives: Ends "dev", "api".
  effect: (running: readonly string[]) => `Ends ${running.map(name => `"${name}"`).join(', ')}.`,
}
const RESTARTS = {
  verb: 'Restart',
  effect: (running: readonly string[]) =>
    `Ends ${running.map(name => `"${name}"`).join(', ')} and starts it again.`,
}

/** Returns the pane that the agent has named. Throws if nothing can be run there. */
function resolveRunnablePaneTarget(runner: Velmora, input: Fields): PaneOfTab {
  const pane = findInputPane(runner, input)
  if (!runsSomething(pane.binding))
    throw new Error(`Nothing can be run in this pane. Call list_workspace_panes to find runnable panes.`)
  return pane
}
function findScript(runner: Velmora, input: Fields): string {
  const id = requireText(input, 'script_id')
  if (!runner.getScriptById(id)) throw new Error(`Unknown script: ${id}. Call list_scripts first.`)
  return id
}
/** Finds a pane that shows the script. A pane in which the script runs is preferred. */
function findScriptPane(runner: Velmora, scriptId: string): PaneOfTab | null {
  // Searches all tabs, not just the active one, so a script that is open elsewhere is found too.
  const panes = runner.state.tabs.flatMap(({ id: tabId, root }) =>
    listLayoutPanes(root)
      .filter(({ binding }) => getBindingScriptId(binding) === scriptId)
      .map(({ binding, id: paneId }) => ({ tabId, paneId, binding })),
  )
  // If the script has ended in the first tab but runs in the second, the second pane is returned.
  // If it runs nowhere, the first pane in tab order is. Null means that the script isn't open.
  return panes.find(pane => isRunning(runner, pane)) ?? panes[0] ?? null
}
/**
 * Uses an open pane if there is one, so repeated calls don't add tabs. After opening, it searches
 * again to get the pane's ids, and throws if the pane didn't appear.
 */
async function openScriptPane(runner: Velmora, scriptId: string): Promise<PaneOfTab> {
  const open = findScriptPane(runner, scriptId)
  if (open) return open
  await runner.openScriptInDedicatedTab(scriptId, { inCheckout: true })
  const opened = findScriptPane(runner, scriptId)
  if (!opened) throw new Error(`Could not open a script pane for ${scriptId}.`)
  return opened
}
/**
 * For stopping, where opening a pane would make no sense: a script without a pane is an error
 * here.
 */
function findOpenScriptPane(runner: Velmora, scriptId: string): PaneOfTab {
  const pane = findScriptPane(runner, scriptId)
  if (pane) return pane
  throw new Error(`Script ${scriptId} is not open. Call list_workspace_panes to find open runnable panes.`)
}

type Find = (runner: Velmora, input: Fields) => PaneOfTab[]
const listPanes =
  (withShells: boolean): Find =>
  runner => {
    // The empty input is deliberate in effect: a tab id sent by the agent plays no part in the
    // tools for the active tab.
    const { id: tabId, root } = findInputTab(runner, {})
    return listRunnablePanes(root, { withShells }).map(({ binding, id: paneId }) => ({
      tabId,
      paneId,
      binding,
    }))
  }
const listScripts = listPanes(false)
/**
 * Limits "restart all" to what runs, so scripts that have ended aren't started by it.
 */
const listRunningScripts: Find = (runner, input) =>
  listScripts(runner, input).filter(pane => isRunning(runner, pane))

type Action = typeof STOPS
/**
 * Running a script doesn't count as ending one, even if the pane is busy, so `RUNS` is left out.
 */
const ends = (action: Action, { runner }: ClientToolContext, pane: PaneOfTab) =>
  action !== RUNS && isRunning(runner, pane)
/**
 * True if the action would start a command that the agent has to ask for. Stopping starts nothing,
 * `mayRun` lifts the duty to ask, and a plain shell has the command null.
 */
const runs = (action: Action, { mayRun, runner }: ClientToolContext, pane: PaneOfTab) =>
  action !== STOPS && !mayRun && commandOf(runner, pane) !== null
/** Reads the panes' scripts again. An agent may have changed them a moment ago, and the question has to show what will run. */
async function rescan(runner: Velmora, panes: readonly PaneOfTab[]): Promise<void> {
  if (!hasRemoteControlPermission(runner.state.settings, 'allowProjectManagement')) return
  // Only these bindings refer to a project's script by id. A custom script has its command in the
  // binding itself, so a scan wouldn't change it.
  const scripts = panes.filter(({ binding }) => binding?.kind === 'script')
  // The set makes two panes of one project cause one scan. Panes without a project are filtered
  // out below.
  const projects = new Set(scripts.map(({ binding }) => runner.getProjectForBinding(binding)?.id ?? ''))
  // All scans have to finish before the question is created. If one rejects, there is no question.
  await Promise.all([...projects].filter(Boolean).map(id => runner.scanProject(id)))
}
/**
 * Creates the question before an action that ends something, or that runs a command for an agent that has to ask for its own
 * commands. If it does neither, there is no question.
 */
const asks =
  (find: Find, action: Action): NonNullable<ToolAction['describeConfirmation']> =>
  async (input, context) => {
    const { runner } = context
    const panes = find(runner, input)
    const running = panes.filter(pane => ends(action, context, pane))
    const started = panes.filter(pane => runs(action, context, pane))
    // Has to come before `confirmPanes`, which reads the commands both for the text and for the
    // later comparison. The panes found above stay usable, as they hold script ids and not
    // commands.
    if (started.length) await rescan(runner, started)
    // Ending something takes precedence over starting. If one of three scripts runs, "stop all"
    // lists just that one, and the handler then stops just that one. A restart lists all panes it
    // was given.
    if (running.length) return confirmPanes(runner, input, action === STOPS ? running : panes, action)
    // Reached if nothing would be ended. Restarting an ended script with `mayRun` false asks to
    // run it; with `mayRun` true the result is null.
    return started.length ? confirmPanes(runner, input, panes, RUNS) : null
  }
/** Returns the panes that the person has confirmed. If there was no question, there must still be no reason for one. */
function agreedPanes(context: ClientToolContext, action: Action, find: () => PaneOfTab[]): PaneOfTab[] {
  // Throws by itself if a pane or its command has changed since the question.
  const agreed = confirmedPanes(context)
  if (agreed) return agreed
  const panes = find()
  // The same two tests as in `asks`. A script that was idle when the question was skipped may run
  // by now, and without this it would be ended unasked.
  if (panes.some(pane => ends(action, context, pane) || runs(action, context, pane)))
    throw new Error('It has just been started. Try again, so that the person can be asked.')
  return panes
}
const place = ({ paneId, tabId }: PaneOfTab) => ({ tabId, paneId })
/**
 * Lists the panes of the active tab in which a program still runs. Stopping all scripts leaves out terminals, so a server may still
 * run in one.
 */
const listRunning = (runner: Velmora) =>
  listPanes(true)(runner, {}).flatMap(({ paneId }) =>
    runner.state.terminalPanes[paneId]?.displayStatus === 'running'
      ? { paneId, title: runner.getPaneTitle(paneId) }
      : [],
  )

const findPane: Find = (runner, input) => [resolveRunnablePaneTarget(runner, input)]
const findScriptPanes: Find = (runner, input) => {
  const scriptId = findScript(runner, input)
  // Stands for a script without a pane. Its binding is enough to show the command, and the empty
  // pane id makes `confirmedPanes` check this entry itself when the layout has no such pane.
  const closed: PaneOfTab = { tabId: '', paneId: '', binding: { kind: 'script', scriptId } }
  return [findScriptPane(runner, scriptId) ?? closed]
}

/**
 * Handlers for a single pane use `pane!` because their `Find` function returns one pane or throws,
 * and a question keeps the same list.
 */
export const runnableTools = {
  run_all_in_active_tab: {
    activityTargets: targetActiveTab,
    describeConfirmation: asks(listPanes(true), RUNS),
    async handler(input, context) {
      const { isWanted, runner } = context
      // The panes are started one after another, and `isWanted` is read before each. If the call
      // is no longer wanted, the rest are skipped, but what was started goes on.
      for (const { paneId } of agreedPanes(context, RUNS, () => listPanes(true)(runner, input)))
        if (isWanted()) await runner.runScript(paneId)
      return { started: true }
    },
  },
  run_pane: {
    activityTargets: targetInputPane,
    describeConfirmation: asks(findPane, RUNS),
    async handler(input, context) {
      const [pane] = agreedPanes(context, RUNS, () => findPane(context.runner, input))
      await context.runner.runScript(pane!.paneId)
      return { started: { paneId: pane!.paneId } }
    },
  },
  restart_pane: {
    activityTargets: targetInputPane,
    describeConfirmation: asks(findPane, RESTARTS),
    async handler(input, context) {
      const [pane] = agreedPanes(context, RESTARTS, () => findPane(context.runner, input))
      await context.runner.restartScript(pane!.paneId)
      return { restarted: { paneId: pane!.paneId } }
    },
  },
  stop_pane: {
    activityTargets: targetInputPane,
    describeConfirmation: asks(findPane, STOPS),
    async handler(input, context) {
      const [pane] = agreedPanes(context, STOPS, () => findPane(context.runner, input))
      await context.runner.stopScript(pane!.paneId)
      return { stopped: { paneId: pane!.paneId } }
    },
  },
  run_script: {
    activityTargets: targetActiveTab,
    describeConfirmation: asks(findScriptPanes, RUNS),
    async handler(input, context) {
      const { runner } = context
      const scriptId = findScript(runner, input)
      agreedPanes(context, RUNS, () => findScriptPanes(runner, input))
      const pane = await openScriptPane(runner, scriptId)
      await runner.runScript(pane.paneId)
      return { started: { scriptId, ...place(pane) } }
    },
  },
  restart_script: {
    activityTargets: targetActiveTab,
    describeConfirmation: asks(findScriptPanes, RESTARTS),
    async handler(input, context) {
      const { runner } = context
      const scriptId = findScript(runner, input)
      const [agreed] = agreedPanes(context, RESTARTS, () => findScriptPanes(runner, input))
      // An empty pane id means that the script wasn't open when the panes were found, so it gets a
      // tab now.
      const pane = agreed!.paneId ? agreed! : await openScriptPane(runner, scriptId)
      await runner.restartScript(pane.paneId)
      return { restarted: { scriptId, ...place(pane) } }
    },
  },
  stop_script: {
    activityTargets: targetActiveTab,
    describeConfirmation: asks(
      (runner, input) => [findOpenScriptPane(runner, findScript(runner, input))],
      STOPS,
    ),
    async handler(input, context) {
      const { runner } = context
      const scriptId = findScript(runner, input)
      const [pane] = agreedPanes(context, STOPS, () => [findOpenScriptPane(runner, scriptId)])
      await runner.stopScript(pane!.paneId)
      return { stopped: { scriptId, ...place(pane!) } }
    },
  },
  restart_all_in_active_tab: {
    activityTargets: targetActiveTab,
    describeConfirmation: asks(listRunningScripts, RESTARTS),
    async handler(_, context) {
      const { isWanted, runner } = context
      // Without a confirmation this list is empty or the call throws, since each pane found is
      // running and is thus a reason to ask.
      for (const { paneId } of agreedPanes(context, RESTARTS, () => listRunningScripts(runner, {})))
        if (isWanted()) await runner.restartScript(paneId)
      return { restarted: true }
    },
  },
  stop_all_in_active_tab: {
    activityTargets: targetActiveTab,
    describeConfirmation: asks(listScripts, STOPS),
    async handler(_, context) {
      const { isWanted, runner } = context
      for (const { paneId } of agreedPanes(context, STOPS, () => listScripts(runner, {})))
        if (isWanted()) await runner.stopScript(paneId)
      // Has to be read after the loop, when the stops have been awaited. One shell with a running
      // program is enough to make `stopped` false.
      const stillRunning = listRunning(runner)
      return { stopped: !stillRunning.length, stillRunning }
    },
  },
} satisfies Record<string, ToolAction>
