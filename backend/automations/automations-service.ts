import { createAutomationBinding } from '@shared/workspace/pane-binding-factories.ts'
import { isTaskWorkflowTrigger, isTriggerNode } from '@shared/automations/graph.ts'
import { mergeAutomationGraphs } from '@shared/automations/merge-graph.ts'
import { compileExpression } from './expressions.ts'
import { nextCronRun } from '@shared/automations/cron-schedule.ts'
import {
  currentNodeType,
  normalizeAutomation,
  normalizeAutomationGraph,
} from '@shared/automations/normalize.ts'
import type {
  Automation,
  AutomationDebugRun,
  AutomationDebugRunSummary,
  AutomationGraph,
  AutomationNode,
} from '@shared/automations/records.ts'
import { describeCron, validateCronExpression } from '@shared/automations/cron-syntax.ts'
import { isValidVariableName } from '@shared/automation-templates.ts'
import { isPathInside } from '@shared/paths.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import type { TaskTimelineEntry } from '@shared/contract/task-records.ts'
import type { AppDataChange } from '@shared/contract/workspace.ts'
import type { AgentWork } from '../ai/work-threads.ts'
import type { Backend, Invoke, Service } from '../service.ts'
import { readSettings, readVariableEnvironment } from '../settings/settings-service.ts'
import { changeAppData, listProjects, putPart, readAppData, readPart } from '../workspace/app-data.ts'
import type { RunRequest } from './automation-run.ts'
import { describeLength, endChain, isTooLong, lengthen, newChain, noteCause } from '../chains.ts'
import { findWorktreeAt } from './find-worktree.ts'
import { listNotifications, notifyOfRun, STATE, withdrawState } from './notifications.ts'
import { PageActions } from './page-actions.ts'
import type { Surroundings, TaskStepResult, Worktree } from './run-context.ts'
import { isNews } from './run-records.ts'
import { type LastingRun, Runs } from './runs.ts'
import { type Start, StartLine } from './start-line.ts'
import { readSystemVariables, SYSTEM_VARIABLES } from './system-variables.ts'
import { describeWait, Triggers } from './triggers.ts'
import type { WorkflowAutomations } from './workflow-automations.ts'

const UNDO_MS = 60_000
/** Time between two notifications about an automation that starts by itself and keeps failing. */
const FAILURE_MS = 60 * 60_000

/**
 * Keeps nodes that this version doesn't know, because a newer one has made them. The page doesn't show them, so they are missing
 * in the graph that it saves.
 */
function keepUnknownNodes(stored: AutomationGraph, changed: AutomationGraph): AutomationGraph {
  const unknown = stored.nodes.filter(({ type }) => !currentNodeType(type))
  const unknownIds = new Set(unknown.map(({ id }) => id))
  const nodes = [...changed.nodes, ...unknown]
  const ids = new Set(nodes.map(({ id }) => id))
  const links = stored.edges.filter(
    ({ source, target }) =>
      (unknownIds.has(source) || unknownIds.has(target)) && ids.has(source) && ids.has(target),
  )
  const { unavailableNodeTypes } = stored
  return { ...changed, nodes, edges: [...changed.edges, ...links], unavailableNodeTypes }
}
/** Tells if two graphs do the same. How the page shows them doesn't matter. */
const sameSteps = (one: AutomationGraph, other: AutomationGraph) =>
  JSON.stringify([one.nodes, one.edges]) === JSON.stringify([other.nodes, other.edges])

type Own = Partial<Surroundings> & Pick<Surroundings, 'chain'>
interface Around {
  work: AgentWork
  invoke: Invoke
  runShell: Surroundings['runShell']
  commentOnTask: (taskId: string, body: string) => TaskTimelineEntry
  findTaskWork: (taskId: string) => Promise<string>
}

export function createAutomationsService(
  backend: Backend,
  around: Around,
): Service & { workflows: WorkflowAutomations } {
  const listeners: (() => void)[] = []
  /** Deleted automations. They are kept for a while, so that the person can undo that. */
  const deleted = new Map<string, { automation: Automation; forget: NodeJS.Timeout }>()
  const actions = new PageActions(backend, threadId => around.work.chainOf(threadId))
  const runs = new Runs(backend, run => {
    line.next()
    triggers.makeUp(run)
  })
  const line = new StartLine(
    () => runs.count,
    ({ automation: { id }, chain, seeds, trigger: { id: triggerId } }) => {
      // The person may have changed the automation, turned it off or deleted it while it waited.
      const automation = live().find(known => known.enabled && known.id === id)
      const trigger = automation?.graph.nodes.find(node => node.id === triggerId)
      if (!automation || !trigger) return
      try {
        void start(automation, trigger, seeds, { chain: lengthen(chain, automation) }, FAILURE_MS)
      } catch (error) {
        console.error('[automations]', error)
      }
    },
    (refused, reason) => {
      tell(refused.automation, runs.refuse(refused, reason), 'wasn’t started', reason)
    },
    () => {
      const [oldest] = runs.listRunning()
      const automation = live().find(({ id }) => id === oldest?.automationId)
      const reason = `${runs.count} automations run already, and this one has for the longest time. The others start when one of them ends, or when you stop one.`
      if (oldest && automation) tell(automation, oldest.executionId, 'keeps others waiting', reason)
    },
  )
  function tell(automation: Automation, executionId: string, what: string, body: string): void {
    const title = `“${automation.name}” ${what}`
    notifyOfRun(backend, automation, { executionId, title, body, urgency: 'normal' }, STATE)
  }
  /** Starts an automation. At the end of a long chain, it waits for the person instead, who is asked once for each chain. */
  function add(start: Start): void {
    const { automation, chain, seeds } = start
    if (!isTooLong(chain)) return line.add(start)
    const isAsked = listHeld(chain.id).length > 0
    const reason = describeWait(start)
    const executionId = runs.refuse(start, reason, { heldChain: chain.id, seeds })
    if (!isAsked) ask(automation, executionId, reason, chain.id)
  }
  /** Asks if a chain may go on. The question isn't kept like other notifications, as it is asked again after each start. */
  function ask({ id: automationId, name }: Automation, executionId: string, reason: string, chainId: string) {
    const text = { title: `“${name}” waits for you`, body: `${reason} Let this go on?` }
    backend.emit('automation:notification', {
      ...text,
      urgency: 'normal',
      automationId,
      executionId,
      chainId,
    })
  }
  /** Returns the runs that wait for the person at the end of a chain, the newest of each automation first. */
  const listHeld = (chainId: string) =>
    live().flatMap(automation =>
      runs
        .list(automation.id, Infinity)
        .filter(({ heldChain }) => heldChain === chainId)
        .map(({ executionId }) => ({ automation, executionId })),
    )
  const toldAt = new Map<string, number>()
  /**
   * Notifies the person that a run has failed, unless the last such notification about this automation is more recent than
   * `withinMs`.
   */
  function tellFailure(automation: Automation, { error, executionId }: AutomationDebugRun, withinMs: number) {
    const { id } = automation
    if (performance.now() - (toldAt.get(id) ?? -Infinity) < withinMs) return
    toldAt.set(id, performance.now())
    tell(automation, executionId, 'failed', error ?? '')
  }

  /**
   * Tells if a run that the person has started by hand was interrupted with nothing left to do but to await its scripts. These are
   * often servers, and end with Orvo like scripts that are started without an automation.
   */
  function onlyAwaitedScripts(
    { graph }: Automation,
    { executionId, triggerNodeId }: AutomationDebugRunSummary,
  ) {
    const trigger = graph.nodes.find(({ id }) => id === triggerNodeId)
    const cut = runs.get(executionId)!.steps.filter(({ status }) => status === 'canceled')
    const isLast = (nodeId: string) => !graph.edges.some(({ source }) => source === nodeId)
    return (
      trigger?.type === 'manualTrigger' &&
      cut.length > 0 &&
      cut.every(({ nodeId, nodeType }) => nodeType === 'runScriptAction' && isLast(nodeId))
    )
  }
  /**
   * Tells the person what the last session left: runs that were interrupted, because they aren't continued, and chains that wait
   * for an answer, because the question was lost with its window.
   */
  function tellLeftovers(): void {
    const asked = new Set<string>()
    for (const automation of live()) {
      const left = runs.endInterrupted(automation.id)
      const advice = 'Orvo ended while it ran. Start it again if it is still needed.'
      // An automation that starts with Orvo, or was due while Orvo was closed, has started again already.
      const hasBegunAgain = left && known.isBusy(automation.id, left.triggerNodeId)
      if (left && !hasBegunAgain && !onlyAwaitedScripts(automation, left))
        tell(automation, left.executionId, 'was interrupted', advice)
      if (!automation.enabled) continue
      for (const run of runs.list(automation.id, Infinity)) {
        const { error, executionId, heldChain, startedAtMs } = run
        if (!heldChain || asked.has(heldChain) || !isNews(startedAtMs)) continue
        asked.add(heldChain)
        ask(automation, executionId, error ?? '', heldChain)
      }
    }
  }

  const stored = () => readPart(backend.database.documents, 'automations')
  const projects = () => listProjects(backend.database.documents)
  /** Returns all automations. Those whose project was removed are turned off. */
  const live = () => readAppData(backend.database.documents).automations

  function globals(): Record<string, unknown> {
    const known = readSettings(backend.database.documents).globalVariables ?? []
    return Object.fromEntries(
      known.filter(({ name }) => isValidVariableName(name)).map(({ name, value }) => [name, value]),
    )
  }
  /** Returns the worktree of the thread or task that has triggered a run. The run's steps work there, and not in the project's folder. */
  async function findWorktree(
    { projectId }: Automation,
    { task, thread }: Record<string, unknown>,
  ): Promise<Worktree | undefined> {
    const project = projects().find(({ id }) => id === projectId)
    if (!project) return undefined
    if (isPlainRecord(task)) {
      const folder = await around.findTaskWork(String(task.id))
      return folder === project.path ? undefined : { projectId, folder }
    }
    const folder = isPlainRecord(thread) && around.work.folderOf(String(thread.threadId))
    if (!folder || folder === project.path) return undefined
    const worktree = await findWorktreeAt(around.invoke, project, folder)
    return worktree ?? (isPathInside(folder, project.path) ? undefined : { projectId, folder })
  }
  function start(
    automation: Automation,
    trigger: AutomationNode,
    seeds: Record<string, unknown>,
    own: Own,
    quietMs = 0,
  ): Promise<void> {
    const given = {
      automation,
      triggerNodeId: trigger.id,
      seeds,
      projects: projects(),
      findWorktree: () => findWorktree(automation, seeds),
      onFailure: (run: AutomationDebugRun) => tellFailure(automation, run, quietMs),
    }
    return begin(given, own).then(({ status }) => {
      if (status !== 'succeeded') return
      toldAt.delete(automation.id)
      withdrawState(backend, automation)
    })
  }
  function begin(
    given: Omit<RunRequest, 'globals' | 'system'>,
    own: Own,
    subject?: AutomationDebugRun['subject'],
  ): Promise<AutomationDebugRun> {
    const { projectId } = given.automation
    const system = async () =>
      readSystemVariables(projects(), await around.invoke('list_ai_thread_summaries', null), projectId)
    const { chain } = own
    const askPage = actions.ask.bind(actions, chain)
    const environment = readVariableEnvironment(backend.database.documents)
    noteCause(given.automation.id, chain)
    return runs.begin(
      { ...given, globals: globals(), system },
      { backend, askPage, environment, focus: false, ...around, ...own },
      subject,
    )
  }
  const known = {
    automations: live,
    projects,
    task: async (taskId: string) => (await around.invoke('get_task', { taskId }))?.task ?? null,
    promptersOf: (threadId: string) =>
      around.work
        .promptedBy(threadId)
        .flatMap(source => (source.kind === 'automation' && source.automationId) || []),
    chainOf: (threadId: string) => around.work.chainOf(threadId),
    chainOn: (scriptKey: string) => runs.chainOn(scriptKey),
    chainOfPage: () => actions.chain,
    isBusy: (automationId: string, triggerNodeId: string) =>
      !!runs.findRun(automationId, triggerNodeId) || line.isWaiting(automationId, triggerNodeId),
    findRun: (automationId: string, triggerNodeId: string) => runs.findRun(automationId, triggerNodeId),
    tellMissed: (automation: Automation, { executionId, isAsking }: LastingRun) =>
      isAsking
        ? tell(
            automation,
            executionId,
            'waits for you',
            'It was due again, and starts once you have answered its agent.',
          )
        : tell(
            automation,
            executionId,
            'still runs',
            'It was due again, but wasn’t started, because its last run hasn’t ended. Stop that run if it hangs.',
          ),
    withdrawMissed: (id: string, executionId: string) => withdrawState(backend, { id }, executionId),
    hasRunSince: (automationId: string, triggerNodeId: string, since: number) =>
      runs
        .list(automationId, Infinity)
        .some(run => run.triggerNodeId === triggerNodeId && run.startedAtMs >= since),
  }
  const triggers = new Triggers(backend, known, add)

  function save(automations: Automation[]): AppDataChange {
    triggers.runDue()
    const changed = changeAppData(backend.database, () =>
      putPart(backend.database.documents, 'automations', automations),
    )
    triggers.plan()
    for (const listener of listeners) listener()
    return changed
  }
  function change(id: string, patch: (automation: Automation) => Partial<Automation>): AppDataChange {
    const all = stored()
    if (!all.some(automation => automation.id === id)) throw new Error('This automation no longer exists.')
    const updatedAt = new Date().toISOString()
    return save(
      all.map(automation =>
        automation.id === id ? { ...automation, updatedAt, ...patch(automation) } : automation,
      ),
    )
  }

  const workflows: WorkflowAutomations = {
    list: live,
    save(changed) {
      const ids = new Set(changed.map(({ id }) => id))
      return save([...stored().filter(({ id }) => !ids.has(id)), ...changed])
    },
    onChange: listener => void listeners.push(listener),
    async run({ automation, chain, executionId, folder, setProgress, task, taskId, trigger, work }) {
      if (isTooLong(chain)) throw new Error(`${describeLength(chain!)} Retry to go on.`)
      let result: TaskStepResult | undefined
      const taskStep = { setProgress, complete: (end: TaskStepResult) => void (result ??= end) }
      const given = {
        automation,
        executionId,
        triggerNodeId: trigger.id,
        seeds: { task },
        projects: projects(),
        findWorktree: async () => ({ projectId: automation.projectId, folder }),
      }
      const record = await begin(
        given,
        { chain: lengthen(chain, automation), taskStep, work },
        { kind: 'task', id: taskId },
      )
      if (record.status === 'canceled') return null
      if (record.status === 'failed') throw new Error(record.error || 'The automation failed.')
      if (!result) throw new Error(`“${automation.name}” ended without completing the step.`)
      return result
    },
    cancel: executionId => runs.cancel(executionId),
    showRun: (run, cancel) => runs.show(run, cancel),
  }

  return {
    workflows,
    listActivity: () =>
      runs.listRunning().map(({ automationId, executionId }) => {
        const automation = live().find(({ id }) => id === automationId)
        const label = automation?.name ?? 'Automation'
        return {
          key: `automation:${executionId}`,
          kind: 'automation' as const,
          label,
          ...(automation && { binding: createAutomationBinding(automationId, automation.projectId, label) }),
          cwd: projects().find(({ id }) => id === automation?.projectId)?.path,
          displayStatus: 'running' as const,
          live: true,
          stop: 'automationExecution' as const,
          executionId,
          automationId,
        }
      }),
    handlers: {
      add_automation({ automation }) {
        const back = deleted.get(automation.id)
        clearTimeout(back?.forget)
        deleted.delete(automation.id)
        const project = projects().find(({ id }) => id === automation.projectId)
        if (!back && !project) throw new Error('The project of this automation is no longer known.')
        const own = back?.automation ?? normalizeAutomation(automation)
        return save([...stored().filter(({ id }) => id !== own.id), own])
      },
      update_automation_graph: ({ automationId, base, graph }) =>
        change(automationId, ({ graph: before, updatedAt }) => {
          const own = normalizeAutomationGraph(graph)
          const merged = base
            ? mergeAutomationGraphs(normalizeAutomationGraph(base), own, normalizeAutomationGraph(before))
            : own
          const changed = keepUnknownNodes(before, merged)
          return { graph: changed, ...(sameSteps(before, changed) && { updatedAt }) }
        }),
      rename_automation({ automationId, name }) {
        if (!name.trim()) throw new Error('Give the automation a name.')
        return change(automationId, () => ({ name: name.trim() }))
      },
      set_automation_enabled({ automationId, enabled }) {
        // If the automation's project was removed, it now belongs to the project in which it is shown.
        const projectId = live().find(({ id }) => id === automationId)?.projectId
        return change(automationId, () => ({ enabled, ...(projectId && { projectId }) }))
      },
      delete_automation({ automationId }) {
        line.forget(automationId)
        runs.cancelAllOf(automationId)
        const all = stored()
        const automation = all.find(({ id }) => id === automationId)
        const forget = () => {
          deleted.delete(automationId)
          runs.forget(automationId)
        }
        if (automation) deleted.set(automationId, { automation, forget: setTimeout(forget, UNDO_MS).unref() })
        return save(all.filter(({ id }) => id !== automationId))
      },

      fire_automation_trigger({ automationId, focus, triggerNodeId }) {
        const automation = live().find(({ id }) => id === automationId)
        const trigger = automation?.graph.nodes.find(({ id }) => id === triggerNodeId)
        if (!automation || !trigger || !isTriggerNode(trigger))
          throw new Error('This automation has no such trigger any more.')
        if (isTaskWorkflowTrigger(trigger)) throw new Error('Only a task can start this trigger.')
        if (line.isFull) throw new Error('Too many automations run already. Stop one of them first.')
        const { chain } = actions
        if (chain && isTooLong(chain)) add({ automation, trigger, seeds: {}, chain })
        else
          void start(automation, trigger, {}, { focus: focus === true, chain: lengthen(chain, automation) })
        return null
      },
      continue_automation_chain({ chainId }) {
        endChain(chainId)
        const chain = newChain()
        const held = listHeld(chainId).toReversed()
        for (const { automation, executionId } of held) {
          if (!automation.enabled) continue
          const { heldChain: _, seeds = {}, ...run } = runs.get(executionId)!
          runs.show({ ...run, status: 'canceled' }, () => {})
          const trigger = automation.graph.nodes.find(({ id }) => id === run.triggerNodeId)
          if (trigger) line.add({ automation, trigger, seeds, chain })
        }
        const off = held.find(({ automation }) => !automation.enabled)?.automation
        if (off) throw new Error(`“${off.name}” is turned off. Turn it on, then press “Go on” in its runs.`)
        return null
      },
      list_running_automation_executions: () => runs.listRunning(),
      cancel_automation_execution({ executionId }) {
        runs.cancel(executionId)
        return null
      },
      list_automation_debug_runs: ({ automationId, limit }) => runs.list(automationId, limit),
      get_automation_debug_run: ({ executionId }) => runs.get(executionId),
      list_automation_notifications: () => listNotifications(backend),
      kill_automation_debug_step_process({ executionId, stepId }) {
        runs.killStep(executionId, stepId)
        return null
      },
      notify_automation_frontend_ready() {
        // The page also reports this when it was reloaded.
        const isFirst = !triggers.isStarted
        triggers.start()
        if (isFirst) tellLeftovers()
        for (const listener of listeners) listener()
        return null
      },
      complete_automation_action({ actionId, error, result }) {
        actions.complete(actionId, result, error)
        return null
      },

      preview_automation_cron_expression({ count, cron }) {
        const validationError = validateCronExpression(cron)
        if (validationError) return { validationError, nextRuns: [] }
        const nextRuns: string[] = []
        let after: Date | null = new Date()
        while (nextRuns.length < Math.min(count, 20) && (after = nextCronRun(cron, after)))
          nextRuns.push(after.toISOString())
        const description = describeCron(cron)
        return { ...(description && { description }), nextRuns }
      },
      automation_system_variable_schema: () => [...SYSTEM_VARIABLES],
      automation_validate_expression({ source }) {
        try {
          compileExpression(source)
          return { ok: true }
        } catch (error) {
          return { ok: false, error: (error as Error).message }
        }
      },
    },
    async close() {
      triggers.close()
      line.close()
      for (const { forget } of deleted.values()) clearTimeout(forget)
      await runs.close()
    },
  }
}
