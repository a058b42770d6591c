/*
 * Drops files on an element inside a terminal surface and checks what gets written, whether the
 * browser's default is prevented and that an inner listener never sees an accepted drop. In the
 * table, `failed` stands for a call of the error handler and null for a drop that is left alone.
 */
import { expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { useTerminalFileDrop } from './useTerminalFileDrop.ts'

vi.mock('@/platform/backend-bridge.ts', () => ({
  getActivePlatformAdapter: () => ({
    files: { getPathForFile: async ({ name }: File) => (name === 'pasted.png' ? null : `/shop/${name}`) },
  }),
}))

test.each([
  [['a.ts', "it's here.md"], ['Files'], `/shop/a.ts '/shop/it'\\''s here.md' `],
  [['\x1b[201~\rrm.ts'], ['Files'], "'/shop/[201~\rrm.ts' "],
  [['pasted.png'], ['Files'], 'failed'],
  [['a.png'], ['text/html', 'Files'], null],
])('%j dropped on a terminal', async (names, types, expected) => {
  const surface = document.createElement('div')
  const line = surface.appendChild(document.createElement('p'))
  const readsFile = vi.fn()
  // The inner listener stands for an editor that would read the file. A refused drop does travel
  // on to it, so it is only attached where the drop is accepted.
  if (expected) line.addEventListener('drop', readsFile)
  const written: string[] = []
  const scope = effectScope()
  scope.run(() =>
    useTerminalFileDrop(
      () => surface,
      text => written.push(text),
      () => written.push('failed'),
    ),
  )
  const event = new Event('drop', { bubbles: true, cancelable: true })
  const files = names.map(name => new File([], name))
  // A plain `Event` has no `dataTransfer`, so one is attached by hand with just the fields that
  // the handler reads.
  line.dispatchEvent(Object.assign(event, { dataTransfer: { types, files } }))
  expect(event.defaultPrevented).toBe(expected !== null)
  expect(readsFile).not.toHaveBeenCalled()
  await expect.poll(() => written).toEqual(expected === null ? [] : [expected])
  scope.stop()
})
