/*
 * Checks the Markdown for captured text: code gets a fence, prose a block quote, and the source
 * follows both. The contexts come from createPaneContext, so the expected source lines also depend
 * on the details that it writes.
 */
import type { ContextLocator } from '@shared/ai/prompt-records.ts'
import { expect, test } from 'vitest'
import { createPaneContext } from '../../ai/prompt/pane-contexts.ts'
import { quoteContextAsMarkdown } from './quote-context.ts'

const terminal: ContextLocator = {
  kind: 'terminal',
  runtimeKey: null,
  sourceLabel: 'dev',
  startRow: 1,
  startCol: 0,
  endRow: 2,
  endCol: 3,
  endOffset: null,
}
const transcript: ContextLocator = {
  kind: 'aiTranscript',
  sessionKey: 'ai:t',
  threadId: 't',
  startTurnId: 'a',
  endTurnId: 'a',
  role: 'assistant',
}

// In the first case, the longest run of backticks has three, so the fence gets four. The text's
// final line break is trimmed, which leaves no blank line before the closing fence.
test.each<[name: string, locator: ContextLocator, text: string, quote: string]>([
  [
    'the fence is longer than those in the code',
    terminal,
    'a\n```\nb\n',
    '````\na\n```\nb\n````\n— dev, rows 1-2',
  ],
  [
    'a file has the language of its extension',
    { kind: 'file', path: 'src/a.rs', startLine: 3, endLine: 3 },
    'x',
    '```rust\nx\n```\n— src/a.rs line 3',
  ],
  [
    'prose becomes a block quote',
    transcript,
    'one\n\ntwo',
    '> one\n>\n> two\n\n— AI thread assistant message',
  ],
])('%s', (_, locator, text, quote) => {
  expect(quoteContextAsMarkdown(createPaneContext(text, locator, { tabId: '', paneId: '' }))).toBe(quote)
})
