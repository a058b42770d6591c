/*
 * Turns what an extension told about its pipelines into rows for the person's project links. The
 * untrusted value first passes the schemas, then its rows are indexed by link id, and finally the
 * list of links is walked. So the links decide which rows exist and in what order, and reported
 * rows for other links are dropped.
 */
import { z } from 'zod'
import { type PipelineRow, type PipelineRun, RUN_STATUSES } from '@shared/extensions/pipelines.ts'
import type { ExtensionProjectLink } from '@shared/extensions/settings.ts'
import { isApprovedLink } from '../frames/approved-link.ts'
import type { ActiveExtension } from '../installations/stored-extension.ts'

const MAX_ROWS = 1000
const MAX_RUNS = 20

const text = z.string().max(300)
const time = z.number().int().nonnegative()
/**
 * A missing or unfamiliar status becomes 'unknown', so one odd word doesn't cost the whole answer.
 * Other mistakes, such as an empty runId or a negative time, make the entire answer fail.
 */
const run = z.object({
  runId: z.string().min(1).max(200),
  title: text.default(''),
  status: z.enum(RUN_STATUSES).catch('unknown'),
  createdAtMs: time.default(0),
  startedAtMs: time.optional(),
  finishedAtMs: time.optional(),
  paneId: text.optional(),
  url: z.string().max(2048).optional(),
  ref: z.object({ branch: text.optional(), commit: text.optional() }).optional(),
  environment: text.optional(),
  detail: text.optional(),
})
const row = z.object({ linkId: text, label: text.optional(), runs: z.array(run).max(1000).default([]) })
const answer = z.array(row).max(MAX_ROWS)

/**
 * A run that was created at 5 and started at 7 but hasn't finished counts as 7.
 */
const lastOf = (one: PipelineRun) => one.finishedAtMs ?? one.startedAtMs ?? one.createdAtMs

/**
 * Reads what an extension reports about pipelines of projects. Each project that the person has linked gets a row, even if
 * nothing was reported about it.
 */
export function readRows(
  extension: ActiveExtension,
  channel: string,
  links: readonly ExtensionProjectLink[],
  told: unknown,
): PipelineRow[] {
  const {
    active: { manifest },
    installationId,
  } = extension
  const parsed = answer.safeParse(told)
  if (!parsed.success) throw new Error('This extension tells its builds in a way that can’t be read.')
  // If a link id is reported twice, the later row replaces the earlier one.
  const byLink = new Map(parsed.data.map(one => [one.linkId, one]))
  return links.map(link => {
    const own = byLink.get(link.linkId)
    // The paneId and url are taken out of the copied fields and return only if the manifest has
    // such a pane and the link is approved. Otherwise the run is kept without them.
    const runs = (own?.runs ?? [])
      .slice(0, MAX_RUNS)
      .map(({ paneId, title, url, ...one }): PipelineRun => ({
        ...one,
        title: title || one.runId,
        ...(url !== undefined && isApprovedLink(extension, url, true) && { url }),
        stale: false,
        ...(manifest.panes.some(pane => pane.id === paneId) && { paneId: paneId! }),
      }))
      .toSorted((a, b) => b.createdAtMs - a.createdAtMs)
    // Empty labels are skipped like missing ones. Without runs, lastAtMs is 0.
    return {
      key: JSON.stringify([installationId, channel, link.linkId]),
      label: own?.label || link.label || link.externalId,
      provider: { installationId, name: manifest.title },
      projectId: link.projectId,
      linkId: link.linkId,
      runs,
      lastAtMs: Math.max(0, ...runs.map(lastOf)),
      health: 'ok',
      stale: false,
    }
  })
}
