import { expect, test, vi } from 'vitest'
import { effectScope, ref, watch } from 'vue'
import { useTaskAttachmentInput } from './useTaskAttachmentInput.ts'

vi.mock('@/store/useVelmora.ts', () => ({
  useVelmora: () => ({ state: {}, getProjectById: () => ({ path: '/shop' }) }),
}))
vi.mock('@/platform/backend-bridge.ts', () => ({
  isRemoteControlClient: () => false,
  getActivePlatformAdapter: () => ({
    files: { getPathForFile: async ({ name }: File) => name.replaceAll(':', '/') },
  }),
}))
vi.mock('@/store/library/prepare-task-image-attachment.ts', () => ({
  prepareTaskImageAttachment: (_: unknown, { name }: File) => Promise.resolve({ id: name }),
}))

test('an image is attached before `pending` ends, also if it is the last one allowed', async () => {
  const ids = ref(Array.from({ length: 9 }, (_, index) => `${index}`))
  const sent: number[] = []
  const scope = effectScope()
  await scope.run(async () => {
    const images = useTaskAttachmentInput({
      projectId: () => 'p',
      origin: () => ({ kind: 'manual' }),
      ids: () => ids.value,
      change: next => (ids.value = next),
    })
    watch(images.pending, isSaving => isSaving || sent.push(ids.value.length), { flush: 'sync' })
    await images.addFiles([new File(['x'], 'button.png', { type: 'image/png' })])
  })
  scope.stop()
  expect(sent).toEqual([10])
})

test('a dropped file that is no picture is named by its path in the project', async () => {
  const { addFiles } = useTaskAttachmentInput({
    projectId: () => 'p',
    origin: () => ({ kind: 'manual' }),
    ids: () => [],
    change() {},
  })
  const files = [':shop:src:prices.ts', ':notes.txt'].map(name => new File(['x'], name))
  expect(await addFiles(files)).toBe('@src/prices.ts @/notes.txt ')
})
