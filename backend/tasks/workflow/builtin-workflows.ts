/*
 * Builds the built-in steps of a task as automation graphs, one for each pair of step and task
 * size. A graph grows through the local function `add`, which places a node and links it to the
 * one before: first the trigger, then the agents with their prompts, at last the node that
 * completes the step. Workstreams and reviewers are handled by loop nodes, whose inner agent sits
 * in a second lane. Ids are made of step and size, so they can be taken apart again without a
 * lookup table.
 */
import type { AutomationNodeType } from '@shared/automations/node-catalog.ts'
import { createAutomationNode } from '@shared/automations/new-automation.ts'
import type { Automation, AutomationNode } from '@shared/automations/records.ts'
import type { TaskWorkflowStep } from '@shared/contract/task-records.ts'
import { TASK_WORKFLOW_PHASES, type TaskSize } from '@shared/task-sizes.ts'
import type { EffectiveTaskSettings } from '@shared/tasks/effective-settings.ts'
import {
  implementPrompt,
  planPrompt,
  reviewPrompt,
  splitPrompt,
  type TaskBrief,
  verifyPrompt,
  workstreamPrompt,
} from './step-prompts.ts'

const PREFIX = 'builtin:task-'
/** Increase this with every change of the workflows below. People who have made a copy are told then. */
const VERSION = 1
const STEP_NAMES: Record<TaskWorkflowStep, string> = {
  planning: 'Planning',
  implementation: 'Implementation',
  review: 'Review',
}
const workflowName = (step: TaskWorkflowStep, sizeLabel: string): string =>
  `Task workflow · ${sizeLabel} · ${STEP_NAMES[step]}`

export const builtinWorkflowId = (step: TaskWorkflowStep, size: string): string => `${PREFIX}${step}-${size}`
/**
 * For `builtin:task-review-m`, the step is `review` and the size `m`. All that follows the hyphen
 * after the step belongs to the size, even further hyphens. Ids of other automations give null.
 */
export function parseBuiltinWorkflowId(id: string): { step: TaskWorkflowStep; size: string } | null {
  const step = TASK_WORKFLOW_PHASES.find(name => id.startsWith(`${PREFIX}${name}-`))
  return step ? { step, size: id.slice(PREFIX.length + step.length + 1) } : null
}

/** Stands for the task's description. The placeholders are replaced when the automation runs. */
const BRIEF: TaskBrief = {
  number: '{{task.number}}',
  title: '{{task.title}}',
  about: '{{task.brief}}',
  pictureIds: [],
}
/**
 * These placeholders rely on the loop variable `part`, so they only work in prompts inside the
 * loop over the workstreams.
 */
const PART = { title: '{{part.title}}', scope: '{{part.scope}}', files: [] }

/** Returns a built-in workflow in the form of an automation, which the person can copy and change. */
export function builtinWorkflow(
  projectId: string,
  step: TaskWorkflowStep,
  { id: size, label, shape }: TaskSize,
  { effective, sizes }: EffectiveTaskSettings,
  usualAgentId: string,
): Automation {
  const nodes: AutomationNode[] = []
  const edges: Automation['graph']['edges'] = []
  // The node from which the next edge starts. The branches below set it back to a loop node to
  // continue after the loop.
  let last = ''
  /** Adds a node and connects it to the last one. `way` is the name of the output that leads to it. */
  function add(
    id: string,
    type: AutomationNodeType,
    data: object,
    way: string | null = null,
    lane = 0,
  ): void {
    // Reads the count before the node is added, so x is 80, 360, 640 and so on. Lane 1 moves y
    // from 120 to 280.
    const node = createAutomationNode(type, { x: 80 + nodes.length * 280, y: 120 + lane * 160 }, id)
    nodes.push({ ...node, data: { ...node.data, ...data } })
    if (last) edges.push({ id: `edge-${last}-${id}`, source: last, target: id, sourceHandle: way })
    last = id
  }
  // The size must have an entry in the settings; without one, this throws.
  const values = sizes[size]!.effective
  const agentId = effective.ai[step].agentId.value || usualAgentId
  const ask = (text: string, prompt: string) => ({
    label: text,
    agentId,
    prompt,
    mode: step === 'implementation' ? 'agent' : 'plan',
    waitForCompletion: true,
    waitThroughInput: true,
  })

  add('trigger', 'taskWorkflowTrigger', { steps: [step], sizes: [size] })
  if (step === 'planning') {
    const range = [values.minWorkstreams.value, values.maxWorkstreams.value] as const
    const slices = [values.minSlices.value, values.maxSlices.value] as const
    // Limits on the number of workstreams are passed only for that shape. Other shapes that aren't
    // split into slices get null.
    const prompt =
      shape === 'slices'
        ? splitPrompt(BRIEF, slices, values.childSizes.value, null)
        : planPrompt(BRIEF, shape === 'workstreams' ? range : null)
    add('agent', 'runAiPromptAction', ask('Plan', prompt))
  } else if (step === 'implementation' && shape === 'workstreams') {
    // With a concurrency of 1, one workstream is implemented after the other, whereas reviewers
    // may work side by side.
    add('parts', 'forEachAction', {
      label: 'Each workstream',
      items: '{{task.parts}}',
      itemVariable: 'part',
      concurrency: 1,
      failFast: true,
      resultVariable: '',
    })
    const prompt = workstreamPrompt(BRIEF, PART, '{{part.place}}')
    add(
      'agent',
      'runAiPromptAction',
      { ...ask('Implement', prompt), workstream: '{{part.index}}' },
      'each',
      1,
    )
    // Without this, the edge to `verify` would start at the agent inside the loop. Now it leaves
    // the loop node through its `done` output, after all parts.
    last = 'parts'
    add('verify', 'runAiPromptAction', ask('Verify', verifyPrompt(BRIEF)), 'done')
  } else if (step === 'implementation')
    add('agent', 'runAiPromptAction', ask('Implement', implementPrompt(BRIEF)))
  else if (shape === 'workstreams' || shape === 'slices') {
    // The focuses are written into the graph as JSON when it is built, unlike the workstreams,
    // which a placeholder supplies at run time.
    add('focuses', 'forEachAction', {
      label: 'Each reviewer',
      items: JSON.stringify(values.reviewFocuses.value),
      itemVariable: 'focus',
      concurrency: effective.maxAgentsPerStep.value,
      failFast: true,
      resultVariable: '',
    })
    add('agent', 'runAiPromptAction', ask('Review', reviewPrompt(BRIEF, '{{focus}}')), 'each', 1)
    last = 'focuses'
  } else add('agent', 'runAiPromptAction', ask('Review', reviewPrompt(BRIEF, '')))
  // Only a loop node needs the name of an output here. After a single agent or `verify`, the edge
  // has none.
  add('complete', 'completeTaskStepAction', {}, last === 'focuses' ? 'done' : null)

  // The graph is built anew with each call. The fixed time, the start of 1970, keeps `updatedAt`
  // from changing between calls.
  return {
    id: builtinWorkflowId(step, size),
    projectId,
    name: workflowName(step, label),
    enabled: true,
    graph: { nodes, edges, viewport: null },
    updatedAt: new Date(0).toISOString(),
    system: { version: VERSION },
  }
}
