/*
 * Checks the shared drafts from end to end with a real backend on a temporary data folder: joining
 * the stored drafts of two pages, updating them, clearing them after a commit and keeping a
 * refused message.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { openBackend } from '../service.ts'
import { putProject } from '../workspace/app-data.ts'
import { createCommitMessageDrafts } from './commit-message-drafts.ts'

test('all pages share a draft, which is cleared by its commit even when the page that committed is gone', () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-data-'))
  vi.stubEnv('ORVO_DATA', folder)
  const backend = openBackend(() => {})
  onTestFinished(() => {
    backend.close()
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true })
  })
  const { documents } = backend.database
  for (const name of ['shop', 'blog'])
    putProject(documents, { id: name, name, path: `/${name}`, scriptGroups: [] })
  // Older versions kept separate drafts for each page (window, phone). They are joined here.
  documents.put('ui', 'workspace', { gitCommitMessageDrafts: { shop: 'Round' } })
  documents.put('ui', 'workspace:phone', { gitCommitMessageDrafts: { shop: 'Old', blog: 'Round prices' } })
  const { handlers, keepRefused, settle } = createCommitMessageDrafts(backend)
  const { list_git_commit_message_drafts: list, update_git_commit_message_draft: update } = handlers

  // `over` is the text that the caller believes it replaces. The first call matches and gets null.
  // The second still names 'Round', so it changes nothing and gets the current text.
  expect(update({ key: 'shop', text: 'Round prices', over: 'Round' })).toBeNull()
  expect(update({ key: 'shop', text: 'Round up', over: 'Round' })).toBe('Round prices')
  update({ key: 'shop:/tree', text: 'Round prices', over: '' })
  // Clears only keys that belong to this folder, so the same text under 'blog' and 'shop:/tree'
  // stays.
  settle('/shop', 'Round prices')
  expect(list()).toEqual({ blog: 'Round prices', 'shop:/tree': 'Round prices' })
  settle('/tree', 'Round prices')
  expect(list()).toEqual({ blog: 'Round prices' })

  // `keepRefused` replaces only an empty draft: 'shop' was cleared above and takes the message,
  // while 'blog' keeps its own.
  for (const cwd of ['/shop', '/blog']) keepRefused(cwd, "An agent's, refused")
  expect(list()).toMatchObject({ blog: 'Round prices', shop: "An agent's, refused" })
})
