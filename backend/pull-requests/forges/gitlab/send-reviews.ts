import { createHash } from 'node:crypto'
import type { PlacedComment, PlacedLine, PlacedReview } from '../forge.ts'
import { requireSeen, sendInParts } from '../forge.ts'
import { ForgeError } from '../http.ts'
import type { ReviewerRecord, NoteRecord, RequestRecord } from './records.ts'
import { type GitLabApi, PAGE } from './api.ts'
import type { createPeopleSetter } from './set-people.ts'

const lineCode = (path: string, { oldLine, newLine }: PlacedLine) =>
  `${createHash('sha1').update(path).digest('hex')}_${oldLine}_${newLine}`
const endOfRange = (path: string, line: PlacedLine) => ({
  line_code: lineCode(path, line),
  type: line.mark === '-' ? 'old' : line.mark === '+' ? 'new' : null,
  ...(line.mark !== '+' && { old_line: line.oldLine }),
  ...(line.mark !== '-' && { new_line: line.newLine }),
})
/** Describes the position of a comment. For an unchanged line, GitLab needs its number in both files. */
export function toPosition(record: RequestRecord, comment: PlacedComment) {
  const { path, previousPath, side, line, at, startsAt } = comment
  const place = at ?? { mark: side === 'LEFT' ? '-' : '+', oldLine: line, newLine: line }
  return {
    position_type: 'text',
    ...record.diff_refs,
    old_path: previousPath ?? path,
    new_path: path,
    ...(place.mark !== '+' && { old_line: place.oldLine }),
    ...(place.mark !== '-' && { new_line: place.newLine }),
    ...(at && startsAt && { line_range: { start: endOfRange(path, startsAt), end: endOfRange(path, at) } }),
  }
}

interface DraftRecord {
  id: number
  note: string
  /** The thread to which the draft replies. */
  discussion_id?: string | null
  position?: { new_path?: string; new_line?: number | null; old_line?: number | null } | null
}
const toComparable = ({ note, discussion_id: thread, position }: DraftRecord) =>
  JSON.stringify([note, thread, position?.new_path, position?.new_line, position?.old_line])

/** Returns the function that sends a review. */
export function createReviewSender(api: GitLabApi, setPeople: ReturnType<typeof createPeopleSetter>) {
  const { http, requestPath, viewer, readRequest, readApprovals, askByRight } = api
  /** Approves a merge request, unless the person has done so already. GitLab would refuse that. */
  async function approve(repo: string, number: number, sha: string): Promise<void> {
    const [{ approved_by: approvers = [] }, { username }] = await Promise.all([
      readApprovals(repo, number),
      viewer(),
    ])
    if (approvers.some(({ user }) => user.username === username)) return
    await askByRight('approve', `${requestPath(repo, number)}/approve`, { method: 'POST', body: { sha } })
  }
  /** Requests changes. GitLab accepts that only from reviewers, and answers others with a success although nothing was done. */
  async function requestChanges(
    repo: string,
    number: number,
    { reviewers }: RequestRecord,
    me: string,
  ): Promise<void> {
    const path = requestPath(repo, number)
    if (!reviewers?.some(({ username }) => username === me))
      await setPeople(repo, number, 'reviewers', { add: [me], remove: [] }).catch((error: Error) => {
        const text = `Only reviewers can request changes at GitLab, and you couldn't be made one. ${error.message}`
        throw new ForgeError('failed', text)
      })
    const body = { body: '/request_changes' }
    const note = await http.ask<{ id?: number }>(`${path}/notes`, { method: 'POST', body })
    // Older servers don't know this command, and publish it as a comment.
    if (note.id) await http.ask(`${path}/notes/${note.id}`, { method: 'DELETE' })
    const states = await http.ask<ReviewerRecord[]>(`${path}/reviewers`)
    if (!states.some(({ user, state }) => user.username === me && state === 'requested_changes'))
      throw new ForgeError('failed', 'GitLab didn’t take your request for changes. Send a comment instead.')
  }

  /** Drafts that couldn't be deleted after a failed review. */
  const leftDrafts = new Set<number>()
  /**
   * Publishes drafts of comments, all at once if possible, so that GitLab sends a single mail. That would include drafts which the
   * person has begun on GitLab's own page. If there are any, each draft is published on its own.
   */
  async function publishDrafts(path: string, ids: readonly number[]): Promise<void> {
    const waiting = await http.askPages<DraftRecord>(`${path}?per_page=${PAGE}`)
    const others = waiting.filter(({ id }) => !ids.includes(id))
    const own = new Set(waiting.filter(({ id }) => ids.includes(id)).map(toComparable))
    // The id of a left draft isn't known if its creation got no answer, or if Orvo was closed since.
    const left = others.filter(draft => leftDrafts.has(draft.id) || own.has(toComparable(draft)))
    for (const { id } of left) await http.ask(`${path}/${id}`, { method: 'DELETE' })
    if (left.length === others.length) await http.ask(`${path}/bulk_publish`, { method: 'POST' })
    else for (const id of ids) await http.ask(`${path}/${id}/publish`, { method: 'PUT' })
  }
  /**
   * Creates a draft, and returns its id. If GitLab doesn't answer, the review may still be sent again without a question, because
   * nobody else sees a draft.
   */
  async function createDraft(path: string, body: object): Promise<number> {
    const made = http.ask<{ id: number }>(`${path}/draft_notes`, { method: 'POST', body })
    const { id } = await made.catch(({ kind, message, retryAtMs }: ForgeError) => {
      throw new ForgeError(kind, message, { retryAtMs })
    })
    return id
  }
  /**
   * Sends a review. Its texts are created as drafts, so that GitLab refuses a wrong one before any is published. They are published
   * last, because a verdict can be repeated, while comments would appear twice.
   */
  async function submitReview(repo: string, number: number, review: PlacedReview): Promise<void> {
    const path = requestPath(repo, number)
    const { event, body, comments, commitId } = review
    const [record, { username }] = await Promise.all([readRequest(repo, number), viewer()])
    requireSeen(record.diff_refs?.head_sha, commitId)
    const texts: { note: string; position?: object }[] = comments.map(comment => ({
      note: comment.body,
      position: toPosition(record, comment),
    }))
    if (body) texts.push({ note: body })
    const isSame = (note: NoteRecord) =>
      note.author?.username === username && texts.some(text => text.note === note.body)
    const drafts: number[] = []
    try {
      for (const text of texts) drafts.push(await createDraft(path, text))
      if (event === 'approve') await approve(repo, number, commitId)
      if (event === 'requestChanges') await requestChanges(repo, number, record, username)
      const readNewest = () => http.askPages<NoteRecord>(`${path}/notes?per_page=${PAGE}&sort=desc`, PAGE)
      if (drafts.length)
        await sendInParts(
          texts,
          () => publishDrafts(`${path}/draft_notes`, drafts),
          async () => (await readNewest()).filter(isSame),
          ({ id }) => http.ask(`${path}/notes/${id}`, { method: 'DELETE' }),
        )
    } catch (error) {
      for (const id of drafts)
        await http.ask(`${path}/draft_notes/${id}`, { method: 'DELETE' }).catch(() => leftDrafts.add(id))
      throw error
    }
  }
  return submitReview
}
