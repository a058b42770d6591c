/*
 * Checks in which form a stored attachment reaches an agent, using real files in a temporary
 * folder. Each case writes a file, passes its record with the agent's capabilities to
 * `attachmentBlocks`, and compares the blocks that come back. The last case goes through
 * `storeAttachments` first, because its result depends on what was on the disk when the file was
 * stored.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { attachmentBlocks } from './attachment-blocks.ts'
import { storeAttachments } from './store-attachments.ts'

let folder: string
beforeEach(() => (folder = mkdtempSync(join(tmpdir(), 'orvo-attachments-'))))
afterEach(() => rmSync(folder, { recursive: true, force: true }))

// The boolean is the agent's `embeddedContext`. 100,000 bytes are more than the 64 * 1024 = 65,536
// that are sent inline, and the bytes of the third row are neither valid UTF-8 nor free of zeros,
// so both end as links.
test.each([
  ['a short text', Buffer.from('Grüße'), true, { type: 'resource', resource: { text: 'Grüße' } }],
  ['a long text', Buffer.alloc(100_000, 'a'), true, { type: 'resource_link' }],
  ['no text', Buffer.from([0xff, 0xfe, 0]), true, { type: 'resource_link' }],
  ['a text for an agent that only takes links', Buffer.from('a'), false, { type: 'resource_link' }],
])('%s reaches the agent', async (_, bytes, embeddedContext, expected) => {
  const path = join(folder, 'notes.txt')
  writeFileSync(path, bytes)
  const file = { kind: 'file', name: 'notes.txt', mimeType: 'text/plain', size: bytes.length } as const
  const blocks = await attachmentBlocks({ ...file, path, dataBase64: null }, { embeddedContext })
  // The array has to match in length too: as the file is stored under its own name, no block that
  // announces the name may come first.
  expect(blocks).toMatchObject([expected])
  expect(JSON.stringify(blocks)).toContain(pathToFileURL(path).href)
})

test('what is stored under another name reaches the agent with its own', async () => {
  const path = join(folder, 'a1b2.png')
  writeFileSync(path, 'pixels')
  const file = { kind: 'image', name: 'logo.png', mimeType: 'image/png', size: 6, dataBase64: null } as const
  expect(await attachmentBlocks({ ...file, path }, { image: true })).toMatchObject([
    { text: `The next file is logo.png, stored at ${path}` },
    { type: 'image', data: Buffer.from('pixels').toString('base64') },
  ])
  // Only `kind` and `name` change, and the MIME type stays `image/png`. The file still arrives as
  // text, because its bytes decide that and not its declared type.
  const text = { ...file, kind: 'file', name: 'page.tsx', path } as const
  expect(await attachmentBlocks(text, { embeddedContext: true })).toMatchObject([
    { text: `The next file is page.tsx, stored at ${path}` },
    { resource: { text: 'pixels' } },
  ])
})

test('a file that waits in a prompt is sent through a link only if the link was there before', async () => {
  const [project, notes] = [join(folder, 'project'), join(folder, 'project', 'notes')]
  // `notes` must not exist yet: the first `store()` has to run without it, and `symlinkSync` fails
  // if something is already at that path.
  mkdirSync(join(project, '.git'), { recursive: true })
  writeFileSync(join(folder, 'key'), 'secret')
  const file = { kind: 'file', name: 'key', mimeType: 'text/plain', size: 6, dataBase64: null } as const
  // A function, because the same path is stored twice: once before the link exists and once after.
  // Only the moment of storing differs between the two results.
  const store = () => storeAttachments(folder, [{ ...file, path: join(notes, 'key') }])[0]!
  const before = store()
  symlinkSync(folder, notes)
  await expect(attachmentBlocks(before, { embeddedContext: true })).rejects.toThrow('A link in')
  expect(await attachmentBlocks(store(), { embeddedContext: true })).toMatchObject([
    { resource: { text: 'secret' } },
  ])
})
