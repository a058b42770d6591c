import { randomUUID } from 'node:crypto'
import { setMaxListeners } from 'node:events'
import { isAbsolute } from 'node:path'
import { setImmediate as others } from 'node:timers/promises'
import { plainFailure } from '@shared/errors.ts'
import { resolveTemplate, type Scope } from './expressions.ts'
import type { AutomationChain } from '@shared/automations/chain.ts'
import { groupEdgesBySource, reachableFrom } from '@shared/automations/graph.ts'
import { AUTOMATION_NODES, canKillStep } from '@shared/automations/node-catalog.ts'
import { FOR_EACH_CONCURRENCY } from '@shared/automations/nodes/control.ts'
import type {
  Automation,
  AutomationDebugRun,
  AutomationDebugStep,
  AutomationGraph,
  AutomationNode,
} from '@shared/automations/records.ts'
import {
  expressionIdentifiers,
  isValidVariableName,
  templateExpressions,
} from '@shared/automation-templates.ts'
import type { Project } from '@shared/contract/workspace.ts'
import { personEnvironment } from '@system/person-environment.ts'
import { createDebugValues, createSecretHider } from './debug-values.ts'
import { KeptBranches } from './kept-branches.ts'
import { runNode } from './nodes/run-node.ts'
import {
  type NodeContext,
  type NodeResult,
  StepStopped,
  type Surroundings,
  type Worktree,
} from './run-context.ts'
import { type GraphWalk, planWalk, runWalk, type WayOut } from './run-graph.ts'

/** How long a run waits for a step that should have stopped. After that, the run ends without it. */
const GIVE_UP_MS = 5000
/** Time after which a run lets other work go on. Steps that never wait would otherwise block the backend. */
const AT_A_STRETCH_MS = 15
/** How many steps of a run are recorded. In long loops, the oldest ones are dropped. */
const MAX_STEPS = 5000
const OMITTED_AT_ONCE = 1000
/** Operations of git that only bring changes in. */
const TAKES = new Set<unknown>(['fetch', 'pull'])
const READS_PROJECTS = /\b(?:currentProject|projects)\b/

/** The variables of a run. Each pass of a loop has a copy of its own. */
type Variables = Record<string, unknown>
interface Place {
  variables: Variables
  /** For each step, the worktrees in which the steps after it work. Parallel branches of a graph may work in different ones. */
  worktrees: Map<string, readonly Worktree[]>
  /** Steps after a loop whose agents worked in worktrees of their own, while nothing has changed the folder of the loop itself. */
  apart: Set<string>
  /** The numbers of the loop passes in which a step runs, from the outermost in. For example "2.0". */
  path: string
}
export interface RunRequest {
  automation: Automation
  /** Returns the worktree of the task or the conversation that the run is about. */
  findWorktree: () => Promise<Worktree | undefined>
  /** Id of the run. Given if the caller has already announced it. */
  executionId?: string
  triggerNodeId: string
  seeds: Variables
  onFailure?: (run: AutomationDebugRun) => void
  globals: Variables
  projects: readonly Project[]
  system: () => Promise<Variables>
}

function readList(text: string): unknown {
  try {
    return JSON.parse(text || '[]')
  } catch (error) {
    throw new Error(`The items are no list in JSON: ${(error as Error).message}`, { cause: error })
  }
}

/** Tells if a step reads a variable in one of its fields. */
const readsVariable = ({ data }: AutomationNode, name: unknown): boolean =>
  Object.entries(data).some(([field, text]) => {
    if (typeof text !== 'string') return false
    const isExpression = field === 'conditionLeft' && !text.includes('{{')
    const sources = isExpression ? [text] : templateExpressions(text)
    return sources.some(source => expressionIdentifiers(source).includes(String(name)))
  })

/**
 * Tells if the passes of a loop have to run one after the other, because their steps change the same folder: one pass could switch
 * the branch while another builds. An agent in a new worktree gives each pass a folder of its own.
 */
function sharesFolder({ edges, nodes }: AutomationGraph, body: ReadonlySet<string>): boolean {
  const inside = nodes.filter(({ id }) => body.has(id))
  const apart = reachableFrom(
    inside.filter(({ data }) => data.target === 'newWorktree').map(({ id }) => id),
    groupEdgesBySource(edges),
  )
  return inside.some(
    // Agents in plan mode change no files.
    ({ data, id, type }) => AUTOMATION_NODES[type].changesFolder && data.mode !== 'plan' && !apart.has(id),
  )
}

/** Returns the environment variables that an automation names. Paths are left out, because they would be missed in its record. */
function findReadEnvironment({ graph }: Automation, env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const names = [...JSON.stringify(graph.nodes).matchAll(/\benv\W+(\w+)/g)].map(([, name]) => name!)
  return Object.fromEntries(
    names.flatMap(name => (env[name] && !isAbsolute(env[name]) ? [[name, env[name]]] : [])),
  )
}

export class AutomationRun {
  readonly record: AutomationDebugRun
  private readonly ending = new AbortController()
  private resumedAt = 0
  private worktree: Worktree | undefined
  private failure: Error | undefined
  private readonly partlyRead: NodeContext['partlyRead'] = new Map()
  private readonly unawaited: NodeContext['unawaited'] = new Set()
  /** Steps that the person has stopped, while the rest of the run continues. */
  private readonly killed = new Set<string>()
  private readonly kills = new Map<string, (withRun: boolean) => void>()
  /** Steps whose agent waits for the person's answer. */
  private readonly asking = new Set<string>()
  /** Hides secrets in all that the run stores or reports. */
  private readonly hide: (text: string) => string
  private readonly show: ReturnType<typeof createDebugValues>
  /** Nodes that read the list of projects. Making that list takes longer than many a step, so other nodes do without. */
  private readonly readsProjects: ReadonlySet<string>
  private readonly known: Variables
  private readonly branches: KeptBranches

  constructor(
    private readonly request: RunRequest,
    private readonly surroundings: Surroundings,
    private readonly changed: (run: AutomationDebugRun) => void,
  ) {
    const { automation, executionId = randomUUID(), globals, triggerNodeId } = request
    // Every running step listens to this signal. Node.js takes many listeners for an error, so that warning is turned off.
    setMaxListeners(0, this.ending.signal)
    const env = personEnvironment()
    this.hide = createSecretHider({ ...globals, env: findReadEnvironment(automation, env) })
    this.show = createDebugValues(this.hide)
    const reading = automation.graph.nodes.filter(({ data }) => READS_PROJECTS.test(JSON.stringify(data)))
    this.readsProjects = new Set(reading.map(({ id }) => id))
    this.record = {
      executionId,
      automationId: automation.id,
      triggerNodeId,
      startedAtMs: Date.now(),
      status: 'running',
      steps: [],
    }
    this.branches = new KeptBranches(this.record)
    const startedAt = new Date(this.record.startedAtMs).toISOString()
    this.known = {
      env,
      automation: { id: automation.id, name: automation.name },
      run: { id: executionId, startedAt },
    }
  }

  get chain(): AutomationChain {
    return this.surroundings.chain
  }
  get isAsking(): boolean {
    return this.asking.size > 0
  }
  /** Tells if a step starts, stops or awaits the script now. */
  isOn(scriptKey: string): boolean {
    const working = this.record.steps.filter(({ status }) => status === 'running').map(({ nodeId }) => nodeId)
    return this.request.automation.graph.nodes.some(
      ({ data, id }) => working.includes(id) && `script:${String(data.scriptId)}` === scriptKey,
    )
  }

  async run(): Promise<void> {
    const { automation, seeds, triggerNodeId } = this.request
    const { graph } = automation
    const first = graph.edges.filter(({ source }) => source === triggerNodeId)
    try {
      this.worktree = await this.request.findWorktree()
      this.keepBranches()
      const place = { variables: { ...seeds }, worktrees: new Map(), apart: new Set<string>(), path: '' }
      await this.follow(planWalk(graph, first, null), place, error => this.noteFailure(error))
      this.record.status = this.failure ? 'failed' : 'succeeded'
    } catch (error) {
      this.noteFailure(error as Error)
      const isStopped = this.ending.signal.aborted || this.failure instanceof StepStopped
      this.record.status = isStopped ? 'canceled' : 'failed'
    }
    this.record.finishedAtMs = Math.max(this.record.startedAtMs, Date.now())
    this.changed(this.record)
  }
  /**
   * Reports the first failure at once, and not only when the run ends: parallel steps continue, and a server among them may never
   * end.
   */
  private noteFailure(error: Error): void {
    const isStopped = error instanceof StepStopped
    if (this.ending.signal.aborted && !isStopped) return
    // The failure of another step replaces that of a step which the person has stopped.
    if (this.failure && (isStopped || !(this.failure instanceof StepStopped))) return
    this.failure = error
    this.record.error = error.message
    this.changed(this.record)
    if (!isStopped) this.request.onFailure?.(this.record)
  }
  /** Asks all steps to end. Their programs may take as long as they need, and the person can kill each of them. */
  cancel(): void {
    if (this.ending.signal.aborted) return
    this.ending.abort()
    for (const kill of this.kills.values()) kill(true)
  }
  killStep(stepId: string): void {
    this.killed.add(stepId)
    this.kills.get(stepId)?.(false)
  }

  /** Returns the folder of a project, or the worktree of the run's task or thread. */
  private folderFrom({ id, path }: Pick<Project, 'id' | 'path'>): string {
    return this.worktree?.projectId === id ? this.worktree.folder : path
  }
  /** Keeps the branches of the folders in which later steps use git. Worktrees that the run makes itself are added when they exist. */
  private keepBranches(): void {
    const { automation, projects, triggerNodeId } = this.request
    const { edges, nodes } = automation.graph
    const bySource = groupEdgesBySource(edges)
    const later = reachableFrom([triggerNodeId], bySource)
    const elsewhere = reachableFrom(
      nodes.filter(({ data }) => data.target === 'newWorktree').map(({ id }) => id),
      bySource,
    )
    for (const { data, id, type } of nodes) {
      if (type !== 'gitOperationAction' || data.operation === 'fetch') continue
      if (!later.has(id) || elsewhere.has(id)) continue
      const project = projects.find(known => known.id === (data.projectId || automation.projectId))
      if (project) this.branches.keep(this.folderFrom(project))
    }
  }

  private readonly isRead = (name: unknown): boolean =>
    this.request.automation.graph.nodes.some(node => readsVariable(node, name))

  private follow(walk: GraphWalk, place: Place, onFailure?: (error: Error) => void): Promise<void> {
    return runWalk(walk, (node, from) => this.step(node, from, place), onFailure)
  }

  private async step(node: AutomationNode, from: readonly string[], place: Place): Promise<WayOut> {
    const worktrees = new Set(from.flatMap(id => place.worktrees.get(id) ?? []))
    place.worktrees.set(node.id, [...worktrees])
    const isOther = AUTOMATION_NODES[node.type].changesFolder && node.type !== 'gitOperationAction'
    if (!isOther && from.some(id => place.apart.has(id))) place.apart.add(node.id)
    if (performance.now() - this.resumedAt > AT_A_STRETCH_MS) {
      await others()
      this.resumedAt = performance.now()
    }
    this.ending.signal.throwIfAborted()
    const before = { ...place.variables }
    const { label: _label, ...fields } = node.data
    const nothing = this.show({})
    const step: AutomationDebugStep = {
      stepId: randomUUID(),
      nodeId: node.id,
      nodeType: node.type,
      label: node.data.label,
      status: 'running',
      ...(place.path && { iterationPath: place.path }),
      inputs: this.show(fields),
      variablesBefore: this.show(before),
      variablesAfter: nothing,
      variableChanges: nothing,
      startedAtMs: Date.now(),
    }
    this.add(step)
    const endFollowing = isOther ? this.branches.follow() : undefined
    try {
      const result = await this.orGivenUp(step, this.work(node, step, place))
      if (result?.output !== undefined) step.output = this.show(result.output)
      // A step that was asked to stop also counts as succeeded if it finished before that.
      step.status = result?.failure ? 'failed' : 'succeeded'
      if (result?.failure) {
        step.error = this.hide(plainFailure(result.failure))
        this.noteFailure(new Error(`${node.data.label}: ${step.error}`))
      }
      if (result?.way) step.outHandle = result.way
      return result?.way ?? null
    } catch (error) {
      const isEnded = this.ending.signal.aborted
      const isStopped = error instanceof StepStopped || this.killed.has(step.stepId)
      step.status = isEnded || isStopped ? 'canceled' : 'failed'
      const reason = this.hide(plainFailure((error as Error).message))
      if (!isEnded || isStopped) step.error = reason
      throw new (isStopped ? StepStopped : Error)(`${node.data.label}: ${reason}`, { cause: error })
    } finally {
      endFollowing?.()
      this.kills.delete(step.stepId)
      this.asking.delete(step.stepId)
      const changes = Object.entries(place.variables).filter(([name, value]) => before[name] !== value)
      step.variablesAfter = changes.length ? this.show(place.variables) : step.variablesBefore
      step.variableChanges = this.show(Object.fromEntries(changes))
      // The computer's clock may have been set back during the step.
      step.finishedAtMs = Math.max(step.startedAtMs, Date.now())
      step.durationMs = step.finishedAtMs - step.startedAtMs
      this.changed(this.record)
    }
  }

  private add(step: AutomationDebugStep): void {
    const { record } = this
    if (record.steps.length === MAX_STEPS) {
      let left = OMITTED_AT_ONCE
      record.steps = record.steps.filter(
        ({ iterationPath, status }) => !iterationPath || status === 'running' || left-- <= 0,
      )
      record.omittedSteps = (record.omittedSteps ?? 0) + MAX_STEPS - record.steps.length
    }
    record.steps.push(step)
    this.changed(record)
  }
  private orGivenUp<T>(step: AutomationDebugStep, work: Promise<T>): Promise<T> {
    const { signal } = this.ending
    return new Promise((resolve, reject) => {
      let timer: NodeJS.Timeout | undefined
      const wait = () => {
        timer = setTimeout(() => {
          // A loop ends with the steps in it.
          if (!canKillStep(step) && step.nodeType !== 'forEachAction')
            reject(new StepStopped('It was told to end, but hasn’t yet. It may still do its work.'))
        }, GIVE_UP_MS)
      }
      signal.addEventListener('abort', wait, { once: true })
      const settle = () => {
        clearTimeout(timer)
        signal.removeEventListener('abort', wait)
      }
      work.finally(settle).then(resolve, reject)
    })
  }

  private async work(
    node: AutomationNode,
    step: AutomationDebugStep,
    place: Place,
  ): Promise<NodeResult | void> {
    const { automation, globals, projects, system } = this.request
    const fixed = this.readsProjects.has(node.id) ? await system() : {}
    const scope = (): Scope => ({
      ...globals,
      ...place.variables,
      ...fixed,
      ...this.known,
      now: new Date().toISOString(),
    })
    if (node.type === 'forEachAction') return await this.loop(node, step, place, scope())
    const { askPage, backend, chain, commentOnTask, environment, focus, invoke, runShell, taskStep, work } =
      this.surroundings
    // The fields are listed one by one, because copying the whole object for each step would be the slowest part of a run.
    const context: NodeContext = {
      askPage,
      backend,
      chain,
      commentOnTask,
      environment,
      focus,
      invoke,
      runShell,
      taskStep,
      work,
      automation,
      node,
      executionId: this.record.executionId,
      stepId: step.stepId,
      note: ({ output, runtimeTarget }) => {
        if (output !== undefined) step.output = this.show(output)
        if (runtimeTarget) step.runtimeTarget = runtimeTarget
        this.changed(this.record)
      },
      noteAsking: isAsking => void this.asking[isAsking ? 'add' : 'delete'](step.stepId),
      signal: this.ending.signal,
      scope,
      set: (name, value) => {
        if (isValidVariableName(name)) place.variables[name.trim()] = value
      },
      isRead: this.isRead,
      projects: () => projects,
      partlyRead: this.partlyRead,
      unawaited: this.unawaited,
      folderOf: ({ id, path }) => {
        const publishes = node.type === 'gitOperationAction' && !TAKES.has(node.data.operation)
        if (publishes && place.apart.has(node.id))
          throw new Error(
            'The agents of the loop before this step worked in worktrees of their own. Put this step into the loop.',
          )
        const [made, ...others] = place.worktrees.get(node.id)!.filter(({ projectId }) => projectId === id)
        if (others.length)
          throw new Error(
            'Steps in several worktrees lead to this one. Connect it to those of a single worktree.',
          )
        return made?.folder ?? this.folderFrom({ id, path })
      },
      requireBranch: folder => this.branches.require(folder),
      moveTo: made => {
        this.branches.keep(made.folder)
        const others = place.worktrees.get(node.id)!.filter(({ projectId }) => projectId !== made.projectId)
        place.worktrees.set(node.id, [...others, made])
      },
      noteInput: (field, value) => {
        // Leaves out environment variables, because they may be secret.
        if (/\benv\b/.test(String(node.data[field]))) return
        const shown = this.show(value)
        ;(step.inputs.value as Record<string, unknown>)[field] = shown.value
        step.inputs.truncated ||= shown.truncated
      },
      onKill: kill => {
        this.kills.set(step.stepId, kill)
        // The run may have been stopped before there was anything to end, for example while a worktree was being created.
        if (this.ending.signal.aborted) kill(true)
      },
    }
    return await runNode(context)
  }

  /** Runs the nodes behind the output "each" for every item of a list. Several items are handled at the same time. */
  private async loop(
    node: AutomationNode,
    step: AutomationDebugStep,
    place: Place,
    scope: Scope,
  ): Promise<NodeResult> {
    const { concurrency, failFast, indexVariable, itemVariable, items: source, resultVariable } = node.data
    const found = resolveTemplate(String(source), scope)
    const items = typeof found === 'string' ? readList(found) : found
    if (!Array.isArray(items)) throw new Error('The items must be a list.')
    const wanted = Number(typeof concurrency === 'string' ? resolveTemplate(concurrency, scope) : concurrency)
    const { fallback, max, min } = FOR_EACH_CONCURRENCY

    const { graph } = this.request.automation
    const { edges } = graph
    const bySource = groupEdgesBySource(edges)
    const way = (name: string) => edges.filter(edge => edge.source === node.id && edge.sourceHandle === name)
    const targets = (name: string) => way(name).map(({ target }) => target)
    const after = reachableFrom(targets('done'), bySource)
    const body = new Set(
      [...reachableFrom(targets('each'), bySource)].filter(id => id !== node.id && !after.has(id)),
    )
    const walk = planWalk(graph, way('each'), body)
    const lanes = sharesFolder(graph, body) ? 1 : Math.min(max, Math.max(min, Math.floor(wanted) || fallback))

    const results: unknown[] = []
    const errors: string[] = []
    let next = 0
    let failure: Error | null = null
    let isApart = false
    const turn = async (index: number): Promise<void> => {
      const own: Variables = { [String(itemVariable)]: items[index] }
      if (typeof indexVariable === 'string' && indexVariable) own[indexVariable] = index
      const variables = { ...place.variables, ...own }
      const path = place.path ? `${place.path}.${index}` : String(index)
      try {
        const before = place.worktrees.get(node.id)!
        const inside: Place = { variables, worktrees: new Map([[node.id, before]]), apart: new Set(), path }
        await this.follow(walk, inside)
        const used = [...inside.worktrees.values()].flat()
        isApart ||= inside.apart.size > 0 || used.some(worktree => !before.includes(worktree))
        const made = Object.entries(variables).filter(
          ([name, value]) => !(name in own) && place.variables[name] !== value,
        )
        results[index] = { item: items[index], ok: true, error: null, ...Object.fromEntries(made) }
      } catch (error) {
        if (failFast === true || this.ending.signal.aborted) failure ??= error as Error
        errors.push((error as Error).message)
        results[index] = { item: items[index], ok: false, error: errors.at(-1) }
      }
    }
    const lane = async () => {
      while (next < items.length && !failure) await turn(next++)
    }
    await Promise.all(Array.from({ length: lanes }, lane))
    if (failure) throw failure as Error
    if (isApart) place.apart.add(node.id)
    const lost = errors.length
      ? `${errors.length} of ${items.length} items failed. The first error: ${errors[0]}`
      : undefined
    // Steps that read the results run in any case, for example to tell somebody what has failed.
    if (lost && !this.isRead(resultVariable)) throw new Error(lost)
    if (isValidVariableName(resultVariable)) place.variables[resultVariable] = results
    step.outHandle = 'done'
    return { output: results, way: 'done', failure: lost }
  }
}
