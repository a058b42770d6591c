/*
 * Maps each pair of workflow step and task size in a project to the automation that carries it
 * out. An enabled automation of the project with a matching trigger takes precedence, and the
 * built-in workflow is the fallback. Customizing copies the built-in workflow into an automation
 * that find can then pick up, while resetting takes the pair out of the triggers that cover it.
 * Sizes and settings are read anew on each call, so nothing is cached here.
 */
import { DEFAULT_AGENT_ID } from '@shared/agent-ids.ts'
import { isTaskWorkflowTrigger, isTriggerNode } from '@shared/automations/graph.ts'
import { createPrefixedId } from '@shared/ids.ts'
import { copyAutomationRecord } from '@shared/automations/new-automation.ts'
import type { Automation, AutomationNode } from '@shared/automations/records.ts'
import type { TaskWorkflowHandler, TaskWorkflowStep } from '@shared/contract/task-records.ts'
import type { AppDataChange } from '@shared/contract/workspace.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { defaultTaskSettings } from '@shared/settings/task-settings.ts'
import {
  normalizeTaskSizes,
  parseTaskShape,
  TASK_WORKFLOW_PHASES,
  type TaskSize,
} from '@shared/task-sizes.ts'
import type { WorkflowAutomations } from '../../automations/workflow-automations.ts'
import { resolveTaskSettings } from '../task-settings.ts'
import { builtinWorkflow, builtinWorkflowId, parseBuiltinWorkflowId } from './builtin-workflows.ts'

export interface WorkflowHandler {
  automation: Automation
  trigger: AutomationNode
}
/**
 * A trigger covers every combination of its two lists: steps [A, B] with sizes [S, M] stand for
 * four pairs. This is why release may have to split one.
 */
const handles = ({ data }: AutomationNode, step: string, size: string) =>
  (data.steps as string[]).includes(step) && (data.sizes as string[]).includes(size)
const triggersOf = ({ graph }: Automation) => graph.nodes.filter(isTaskWorkflowTrigger)

/**
 * Decides who carries out a step: the built-in workflow, or one of the person's automations. That depends on the project and on
 * the task's size.
 */
export class TaskWorkflows {
  constructor(
    private readonly automations: WorkflowAutomations,
    private readonly settings: () => Partial<AppSettings>,
  ) {}

  private sizes(): TaskSize[] {
    return normalizeTaskSizes(this.settings().tasks?.sizes ?? defaultTaskSettings().sizes)
  }
  /** Finds the automation for a step. If there are several, the one that was changed last is used. */
  find(projectId: string, step: TaskWorkflowStep, size: string | null): WorkflowHandler | null {
    // A task without a size has no automation of its own, whatever the step.
    if (!size) return null
    const found = this.automations.list().flatMap(automation => {
      if (!automation.enabled || automation.projectId !== projectId) return []
      // Only the first matching trigger counts, so an automation appears at most once among the
      // candidates.
      const trigger = triggersOf(automation).find(node => handles(node, step, size))
      return trigger ? [{ automation, trigger }] : []
    })
    const age = ({ automation }: WorkflowHandler) => Date.parse(automation.updatedAt)
    // The sort is stable, so automations with equal times stay in list order.
    return found.toSorted((one, other) => age(other) - age(one))[0] ?? null
  }
  list(projectId: string): TaskWorkflowHandler[] {
    return TASK_WORKFLOW_PHASES.flatMap(step =>
      this.sizes().map(({ id: size, shape }) => {
        // A size whose shape can't be parsed has no built-in workflow. Unless an automation covers
        // it, handlerId is then null too.
        const builtinAutomationId = parseTaskShape(shape) ? builtinWorkflowId(step, size) : null
        const own = this.find(projectId, step, size)
        return { step, size, handlerId: own?.automation.id ?? builtinAutomationId, builtinAutomationId }
      }),
    )
  }
  builtin(automationId: string, projectId = ''): Automation | null {
    const cell = parseBuiltinWorkflowId(automationId)
    const size = this.sizes().find(({ id }) => id === cell?.size)
    // An id also leads to null if its size is no longer in the settings.
    if (!cell || !size || !parseTaskShape(size.shape)) return null
    const settings = this.settings()
    const resolved = resolveTaskSettings(settings, projectId)
    return builtinWorkflow(
      projectId,
      cell.step,
      size,
      resolved,
      settings.defaultAiProvider || DEFAULT_AGENT_ID,
    )
  }

  customize(
    projectId: string,
    step: TaskWorkflowStep,
    size: string,
  ): { change: AppDataChange; automation: Automation } {
    const own = this.find(projectId, step, size)
    // Customizing twice makes no second copy: the existing automation is returned, and the save
    // gets no records.
    if (own) return { change: this.automations.save([]), automation: own.automation }
    const builtin = this.builtin(builtinWorkflowId(step, size), projectId)
    if (!builtin) throw new Error('There is no built-in workflow for this size. Create an automation for it.')
    const { id, name, system } = builtin
    const automation: Automation = {
      ...copyAutomationRecord(builtin, { name }),
      // The copy does the same as the built-in workflow, so it is turned on at once.
      enabled: true,
      customizedFrom: { builtinId: id, automationId: id, version: system!.version },
    }
    return { change: this.automations.save([automation]), automation }
  }
  /** Lets the built-in workflow carry out a step again. Automations that did nothing else are turned off. */
  reset(projectId: string, step: TaskWorkflowStep, size: string): AppDataChange {
    const updatedAt = new Date().toISOString()
    // Takes every enabled match, not just the one that find would return. Otherwise the next older
    // automation would take over the step instead of the built-in workflow.
    const changed = this.automations
      .list()
      .filter(
        automation =>
          automation.enabled &&
          automation.projectId === projectId &&
          triggersOf(automation).some(node => handles(node, step, size)),
      )
      .map(automation => ({ ...release(automation, step, size), updatedAt }))
    return this.automations.save(changed)
  }
}

/**
 * Returns a copy of the automation that no longer handles this one pair, and leaves the one passed
 * in unchanged.
 */
function release(automation: Automation, step: TaskWorkflowStep, size: string): Automation {
  const { edges, nodes } = automation.graph
  const isOther = (node: AutomationNode) =>
    isTriggerNode(node) &&
    !(isTaskWorkflowTrigger(node) && String(node.data.steps) === step && String(node.data.sizes) === size)
  // With no trigger beyond this exact pair, the automation is only turned off. Its graph stays
  // whole, so it can be turned on again.
  if (!nodes.some(isOther)) return { ...automation, enabled: false }
  const added: AutomationNode[] = []
  const links = [...edges]
  const kept = nodes.flatMap(node => {
    if (!isTaskWorkflowTrigger(node) || !handles(node, step, size)) return [node]
    const steps = (node.data.steps as string[]).filter(name => name !== step)
    const sizes = (node.data.sizes as string[]).filter(name => name !== size)
    const withData = (data: object) => ({ ...node, data: { ...node.data, ...data } })
    // With a single step or a single size, shortening the other list is enough. If both lists run
    // empty, the trigger is dropped.
    if (!steps.length) return sizes.length ? [withData({ sizes })] : []
    if (!sizes.length) return [withData({ steps })]
    // The trigger stands for several steps and sizes. Without one of these combinations, the rest needs two triggers.
    const id = createPrefixedId('trigger')
    const position = { x: node.position.x, y: node.position.y + 120 }
    added.push({ ...withData({ steps: [step], sizes }), id, position })
    // The new trigger starts the same nodes as the old one, through copied edges. For steps [A, B]
    // and sizes [S, M] without A/S, the old trigger keeps B with S and M, and the new one gets A
    // with M.
    for (const edge of edges)
      if (edge.source === node.id) links.push({ ...edge, id: createPrefixedId('edge'), source: id })
    return [withData({ steps })]
  })
  const all = [...kept, ...added]
  const ids = new Set(all.map(({ id }) => id))
  // Drops the edges that began at a removed trigger.
  const graph = { ...automation.graph, nodes: all, edges: links.filter(({ source }) => ids.has(source)) }
  return { ...automation, graph }
}
