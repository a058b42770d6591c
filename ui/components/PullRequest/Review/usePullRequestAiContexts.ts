import type { PullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { PaneContext } from '@shared/ai/prompt-records.ts'
import type { PullRequestDetail } from '@shared/pull-requests/records.ts'
import type { ReviewThread } from '@shared/pull-requests/reviews.ts'
import { createPaneContext, PROMPT_CONTEXT_CHAR_LIMIT } from '@/model/ai/prompt/pane-contexts.ts'
import type { DiffFile } from '@/model/git/diff-types.ts'
import {
  buildPullRequestSummaryText,
  formatFileDiffExcerpt,
  formatReviewThreadText,
  isOpenThread,
  joinDiffSections,
} from '@/model/pull-requests/ai-context-texts.ts'
import { totalContextTextLength } from '@/model/workspace/tabs/text-elision.ts'

const EXCERPT_FILES = 5

export interface PullRequestAiSource {
  /** The pull request; null if the pane shows none. */
  place: () => {
    pullId: PullRequestId
    repoFullName: string
    number: number
    projectId: string
    cwd: string
    tabId: string
    paneId: string
  } | null
  pullRequest: () => PullRequestDetail | null
  files: () => readonly DiffFile[]
  omittedFileCount: () => number
  threads: () => readonly ReviewThread[]
  loadFileText: (file: DiffFile) => Promise<DiffFile | null>
}

/** Contexts that an AI agent can get from a pull request; null if the data isn't loaded. */
export interface PullRequestAiContexts {
  buildSummaryContext: () => PaneContext | null
  buildDiffContext: () => Promise<PaneContext | null>
  buildFileContext: (file: DiffFile) => Promise<PaneContext | null>
  buildThreadContext: (thread: ReviewThread) => PaneContext | null
  /** Builds a context for each open thread. `left` lists threads that are too long for a prompt. */
  buildThreadContexts: () => { contexts: PaneContext[]; left: ReviewThread[] }
}

export function usePullRequestAiContexts(source: PullRequestAiSource): PullRequestAiContexts {
  const { files, loadFileText, omittedFileCount, place, pullRequest, threads } = source

  function build(
    text: string,
    part: { path?: string; threadId?: string; scope?: string } = {},
  ): PaneContext | null {
    const at = place()
    if (!at) return null
    const { number, pullId: _, repoFullName, ...origin } = at
    return createPaneContext(
      text,
      { kind: 'pullRequest', repoFullName, number, ...part, threadId: part.threadId ?? null },
      origin,
    )
  }
  const excerptOf = async (file: DiffFile) =>
    formatFileDiffExcerpt(file, await loadFileText(file).catch(() => null))

  const buildThreadContext = (thread: ReviewThread) =>
    build(formatReviewThreadText(thread), { path: thread.path, threadId: String(thread.id) })

  return {
    buildSummaryContext() {
      const [at, detail] = [place(), pullRequest()]
      if (!at || !detail) return null
      return build(buildPullRequestSummaryText(at.repoFullName, detail, files(), omittedFileCount()))
    },
    async buildDiffContext() {
      const bySize = files().toSorted((a, b) => b.additions + b.deletions - (a.additions + a.deletions))
      if (!bySize.length) return null
      const sections = await Promise.all(bySize.slice(0, EXCERPT_FILES).map(excerptOf))
      const omitted = bySize.slice(EXCERPT_FILES).map(({ path }) => path)
      return build(joinDiffSections(sections, omitted), { scope: 'diff' })
    },
    buildFileContext: async file => build(await excerptOf(file), { path: file.path }),
    buildThreadContext,
    buildThreadContexts() {
      const contexts: PaneContext[] = []
      const left = threads()
        .filter(isOpenThread)
        .filter(thread => {
          const context = buildThreadContext(thread)
          const hasRoom =
            context &&
            !context.truncated &&
            totalContextTextLength([...contexts, context]) <= PROMPT_CONTEXT_CHAR_LIMIT
          if (hasRoom) contexts.push(context)
          return !hasRoom
        })
      return { contexts, left }
    },
  }
}
