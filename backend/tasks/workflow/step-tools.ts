/*
 * Defines the tools with which agents hand in the results of a step. A call is matched to its step
 * by the calling thread: `deskOf` returns the desk that `StepRun` has registered for it, and the
 * parsed arguments go into the desk's `reports`. `StepRun` holds the same object and reads it when
 * the agent has ended.
 */
import type { AgentTool } from '../../ai/tools/tool-server.ts'
import { parsePlan, parseReview, parseSlices, parseVerification, type StepReports } from './step-reports.ts'

const TEXT = { type: 'string' }
const list = (items: object) => ({ type: 'array', items })
const record = (properties: Record<string, object>, ...required: string[]) => ({
  type: 'object',
  properties,
  required,
})

/**
 * `sliceSizes` is kept beside the reports because `parseSlices` needs the sizes that the settings
 * of this task allow.
 */
export interface StepDesk {
  reports: StepReports
  sliceSizes: readonly string[]
}

export function createStepTools(deskOf: (threadId: string) => StepDesk | undefined): AgentTool[] {
  // The parser runs before its result is assigned. A call with bad arguments therefore throws and
  // leaves an earlier result in place, while a second good call replaces the first.
  const handIn =
    (take: (desk: StepDesk, args: Record<string, unknown>) => void) =>
    (callerId: string, args: Record<string, unknown>) => {
      // Looked up at each call, because a desk exists only while an agent works in the thread.
      const desk = deskOf(callerId)
      if (!desk) throw new Error('No step of a task runs in this thread now.')
      take(desk, args)
      return { recorded: true }
    }
  return [
    {
      name: 'write_task_plan',
      description: 'Hands in the plan of the task, and its workstreams where it has been split into some.',
      properties: {
        markdown: TEXT,
        workstreams: list(record({ title: TEXT, scope: TEXT, files: list(TEXT) }, 'title')),
      },
      required: ['markdown'],
      run: handIn((desk, args) => (desk.reports.plan = parsePlan(args))),
    },
    {
      name: 'propose_task_slices',
      description:
        'Proposes the sub-tasks into which the task is split, in the order in which they are done.',
      properties: {
        slices: list(
          record({ key: TEXT, title: TEXT, size: TEXT, body: TEXT, dependsOn: list(TEXT) }, 'key', 'title'),
        ),
      },
      required: ['slices'],
      run: handIn((desk, args) => (desk.reports.slices = parseSlices(args, desk.sliceSizes))),
    },
    {
      name: 'report_task_review',
      description: 'Hands in the verdict of a review, with each thing that must change as a finding.',
      properties: {
        verdict: { type: 'string', enum: ['approve', 'changesRequested'] },
        findings: list(
          record(
            {
              severity: { type: 'string', enum: ['critical', 'major', 'medium', 'minor', 'nit'] },
              file: TEXT,
              line: { type: 'integer' },
              body: TEXT,
              options: { ...list(TEXT), description: 'Other ways to mend it, if there is a choice.' },
            },
            'body',
          ),
        ),
      },
      required: ['verdict'],
      run: handIn((desk, args) => (desk.reports.review = parseReview(args))),
    },
    {
      name: 'report_task_verification',
      description: 'Says whether the finished work passes its checks.',
      properties: { passed: { type: 'boolean' }, notes: TEXT },
      required: ['passed'],
      run: handIn((desk, args) => (desk.reports.verification = parseVerification(args))),
    },
  ]
}
/** The JSON schema for the arguments of a step's tool. */
export function schemaOf(tool: string): object {
  // Only descriptions are read here and no tool is run, so there needs to be no desk. The name
  // must be one from the list above, otherwise the destructuring throws.
  const { properties, required = [] } = createStepTools(() => undefined).find(({ name }) => name === tool)!
  return record(properties, ...required)
}
