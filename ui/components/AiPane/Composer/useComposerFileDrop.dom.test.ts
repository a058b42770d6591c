/*
 * Checks that files still being read when a prompt is sent go with that prompt, while files added
 * afterwards reach the composer.
 */
import type { AiAttachment } from '@shared/ai/prompt-records.ts'
import { expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { useComposerFileDrop } from './useComposerFileDrop.ts'

// Returns just the name, so the order of the files can be checked without reading any content.
vi.mock('@/store/ai/prompts/attachment-files.ts', () => ({
  fileToAttachment: async ({ name }: File) => ({ name }),
}))

test('a file that is still being read goes with the sent prompt, and a later file with the next one', async () => {
  const waiting: string[] = []
  const fileDrop = effectScope().run(() =>
    useComposerFileDrop({
      isDisabled: () => false,
      isUnsupported: () => false,
      target: () => added => void waiting.push(...added.map(({ name }) => name)),
      insertContext: () => {},
    }),
  )!
  const namesOf = async (files: Promise<AiAttachment[]>) => (await files).map(({ name }) => name)
  let give = (_: File[]) => {}
  // The files are given as a pending promise, so this reading stays unfinished until give is
  // called.
  void fileDrop.addFiles(new Promise(resolve => (give = resolve)))
  // takeUnread redirects the pending reading before its first await, so 'next.png' on the next
  // line is no longer affected.
  const sent = namesOf(fileDrop.takeUnread())
  const next = fileDrop.addFiles([new File([], 'next.png')])
  give([new File([], 'shot.png')])
  await next
  expect([await sent, waiting, await fileDrop.takeUnread()]).toEqual([['shot.png'], ['next.png'], []])
})
