/*
 * Checks the gap in which a deletion has been confirmed but the backend has no running cleanup to
 * cancel yet. The store is replaced by a small mock whose planning calls answer differently for
 * the preview and for the deletion.
 */
import type { DiskExternalDeletePlan } from '@shared/contract/disk-space.ts'
import { expect, test, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import { useExternalDiskDelete } from './useExternalDiskDelete.ts'

const runner = {
  diskSpaceOutsideEnabled: ref(true),
  diskCleanupFinished: ref(null),
  planDiskExternalDelete: vi.fn(),
  runDiskCleanup: vi.fn(),
  cancelDiskCleanup: vi.fn(async () => {}),
}
// Vitest hoists this call above the constant, so the mock may read it only when the composable is
// called.
vi.mock('@/store/disk-space/disk-space-area.ts', () => ({ useDiskSpace: () => runner }))

test('"Stop" right after "Delete" prevents the deletion while its plan is still being prepared', async () => {
  const item = { path: '/a/dist', needsToken: true, needs: { inUse: [] }, ready: true }
  const answer = { items: [item], plan: { id: 'plan' } } as unknown as DiskExternalDeletePlan
  runner.planDiskExternalDelete.mockResolvedValueOnce(answer)
  const scope = effectScope()
  const cleanup = scope.run(() => useExternalDiskDelete({ open: () => true, paths: () => [item.path] }))!
  await expect.poll(() => cleanup.canAdvance.value).toBe(true)
  // The second planning call belongs to the deletion, so "Stop" arrives exactly between the
  // confirmation and the cleanup.
  runner.planDiskExternalDelete.mockImplementationOnce(async () => {
    await cleanup.stop()
    return answer
  })
  await cleanup.next()
  expect([cleanup.running.value, cleanup.notice.value]).toEqual([false, expect.stringContaining('Stopped')])
  expect(runner.runDiskCleanup).not.toHaveBeenCalled()
  scope.stop()
})
