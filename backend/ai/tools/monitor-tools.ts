/*
 * Gives agents three tools to create, list and cancel monitors, which are tied to the thread that
 * calls. When one is created, the source passes through readSource, which normalizes it and sets
 * the caller's project, and then through the targets, which resolve it for that caller. Only the
 * result of both steps reaches the monitors. The question for the person is built from the same
 * raw input and by the same reading, so both have to stay in step.
 */
import { type MonitorSource, normalizeMonitorSource } from '@shared/ai/monitors.ts'
import type { MonitorTargets } from '../monitors/monitor-targets.ts'
import type { Monitors } from '../monitors/monitors.ts'
import type { AgentTool } from './tool-server.ts'
import { finiteNumberOrUndefined, isPlainRecord } from '@shared/value-coercers.ts'

const MINUTE_MS = 60_000
/** How often a recurring monitor fires if the agent gives no limit. There always is one, so that the page can show progress. */
const USUAL_FIRES = 100
/**
 * This text is both the schema's description of a source and part of the error for an unreadable
 * one, so an agent that got it wrong sees the valid forms again.
 */
const SOURCES = `One of:
{"type":"time","delayMs":…} or "atMs" or "cron";
{"type":"threadTurn","threadId":…,"kind":"finished"|"failed"};
{"type":"threadStatus","threadId":…,"to":status|null};
{"type":"threadPending","threadId":…,"kind":"any"|"permission"|"question"|"plan"};
{"type":"threadMessage","threadId":…};
{"type":"process","paneKey":…,"kind":"exited"|"failed"|"started","exitCode"?:…} for a script of this project or a terminal in your folder, by its name;
{"type":"output","paneKey":…,"pattern":regular expression} for a line that it prints from now on;
{"type":"task","taskId":number|null,"kind":"statusChanged"|"comment","to"?:status};
{"type":"automation","automationId":name,"kind":"started"|"finished"|"failed"};
{"type":"pullRequest","kind":"opened", or of the person's own "checksFailed"|"merged"|"reviewSubmitted", or "reviewRequested" from them,"number"?:…}.`

function readSource(value: unknown, projectId: string | null): MonitorSource {
  // The project is spread last and so replaces any projectId that the agent has put into the
  // source. Values that aren't plain records go on unchanged, for the normalizer to judge.
  const source = normalizeMonitorSource(isPlainRecord(value) ? { ...value, projectId } : value)
  if (!source) throw new Error(`Orvo can't watch this. ${SOURCES}`)
  if (source.type !== 'time' || source.delayMs === undefined) return source
  // A delay is at least one second: 200 becomes 1000, while 90000 stays. Sources with "atMs" or
  // "cron" have returned above.
  return { ...source, delayMs: Math.max(1000, source.delayMs) }
}

/** Creates the tools for monitors. With a monitor, an agent is woken when something happens, instead of waiting in a loop. */
export function createMonitorTools(monitors: Monitors, targets: MonitorTargets): AgentTool[] {
  return [
    {
      name: 'create_monitor',
      description:
        'Wakes you with a new message in this thread at a time, or when something happens to another thread, a script, a terminal, a task, an automation or a pull request. End your turn after it; never wait in a loop.',
      properties: {
        label: { type: 'string', description: 'What you wait for, in a few words.' },
        source: { type: 'object', description: SOURCES },
        condition: { type: 'string', description: 'What you want to check when you are woken.' },
        recurring: { type: 'boolean' },
        maxFires: { type: 'integer', minimum: 1, description: `${USUAL_FIRES} unless you say otherwise.` },
        expiresInMinutes: { type: 'integer', minimum: 1 },
        wakeOnExpiry: { type: 'boolean' },
      },
      required: ['label', 'source'],
      questionFor: (callerId, { source }) =>
        targets.questionFor(callerId, readSource(source, targets.projectOf(callerId))),
      async run(callerId, args) {
        const source = await targets.find(callerId, readSource(args.source, targets.projectOf(callerId)))
        // The default takes effect when the number is missing or unusable, since both come back as
        // undefined. The minutes have no default.
        const [maxFires = USUAL_FIRES, minutes] = [
          finiteNumberOrUndefined(args.maxFires),
          finiteNumberOrUndefined(args.expiresInMinutes),
        ]
        // Five minutes become 300000 ms; without minutes, the key is left out altogether. The
        // limit on fires goes only into a recurring monitor, so it has no effect on one that fires
        // once.
        return monitors.create(callerId, {
          label: String(args.label),
          source,
          condition: typeof args.condition === 'string' ? args.condition : null,
          repeat: args.recurring ? { type: 'recurring', maxFires } : { type: 'once' },
          ...(minutes !== undefined && { expiresInMs: minutes * MINUTE_MS }),
          wakeOnExpiry: args.wakeOnExpiry === true,
        })
      },
    },
    {
      name: 'list_monitors',
      description: 'Lists the monitors of this thread.',
      properties: {},
      // The list holds the monitors of all threads, so without this filter an agent would see
      // those of others.
      run: callerId => ({ monitors: monitors.list().filter(known => known.ownerThreadId === callerId) }),
    },
    {
      name: 'cancel_monitor',
      description: 'Ends a monitor of this thread.',
      properties: { id: { type: 'string' } },
      required: ['id'],
      // The answer is fixed, so an agent learns of a failure only if cancel throws.
      run(callerId, { id }) {
        monitors.cancel(String(id), callerId)
        return { cancelled: true }
      },
    },
  ]
}
