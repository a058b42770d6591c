/*
 * Checks how sent prompts are recalled with their contexts and files, and how stored contexts are
 * deleted with their thread. `fixing` builds a user turn and stores its context as sending would,
 * so both tests read what it left in the browser's storage.
 */
import type { PromptDisplaySegment } from '@shared/ai/prompt-records.ts'
import type { AiTurn } from '@shared/ai/session-records.ts'
import { expect, test } from 'vitest'
import { createPaneContext } from '@/model/ai/prompt/pane-contexts.ts'
import { forgetSentContexts, keepSentContexts, listSentPrompts } from './sent-prompts.ts'

function selected(text: string) {
  const locator = { kind: 'terminal', sourceLabel: 'lint', startRow: 1, endRow: 1 } as const
  return createPaneContext(text, locator as never, { tabId: '', paneId: '' })
}
function fixing(error: string): AiTurn {
  const context = selected(error)
  const { detail, id: contextId, label, locator, origin } = context
  const displaySegments: PromptDisplaySegment[] = [
    { kind: 'text', text: 'Fix ' },
    { kind: 'paneContext', contextId, contextKind: locator.kind, detail, label, locator, origin },
    { kind: 'text', text: ' now' },
  ]
  // The second context has no pill in the segments, so it must not be stored.
  keepSentContexts({ contexts: [context, selected('of a mentioned thread')], displaySegments })
  const attachment = { id: error, name: `${error}.txt` }
  const items = [
    { kind: 'text', segment: { id: error, text: `Fix ${label} now`, streaming: false } },
    { kind: 'attachment', attachment },
  ]
  return { id: error, role: 'user', streaming: false, displaySegments, items } as AiTurn
}

test('prompts with the same text are recalled with their own contexts and files', () => {
  // Without segments, the text is read from the items, which include the pill's label. It
  // therefore matches 'Fix lint now' in the history.
  const other = { ...fixing('c'), displaySegments: undefined }
  // The prompt `again` is sent twice in a row. Another has the same text, but is about another error.
  const again = fixing('b')
  // The turns form the rows [a], [c] and [b, d]: the repeated b counts once, and c separates a
  // from the later prompts with the same text. Going back from the newest entry, the history takes
  // [b, d], then [c], then [a].
  const thread = { turns: [fixing('a'), other, again, again, fixing('d')], queuedPrompts: [] }
  const history = ['Fix now', 'Fix lint now', 'Fix now']
  const found = listSentPrompts(history, thread).map(({ attachments, document }) => [
    /"text":"(\w)"/.exec(JSON.stringify(document))?.[1],
    attachments[0]?.name,
  ])
  expect(found).toEqual([
    ['a', 'a.txt'],
    [undefined, 'c.txt'],
    ['b', 'b.txt'],
    ['d', 'd.txt'],
  ])
})

test("a deleted thread's terminal output is deleted from the browser's storage, and no other", () => {
  const [gone] = [fixing('password of the bank'), fixing('exit 1')]
  forgetSentContexts({ turns: [gone], queuedPrompts: [] })
  // The whole storage is searched, so the test doesn't depend on the key that is used.
  const stored = JSON.stringify({ ...localStorage })
  expect([stored.includes('password of the bank'), stored.includes('exit 1')]).toEqual([false, true])
})
