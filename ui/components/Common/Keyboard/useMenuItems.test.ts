import { expect, test, vi } from 'vitest'
import { useMenuItems } from './useMenuItems.ts'

const granted = vi.hoisted(() => ({ allowTerminals: true, allowTaskWrite: true }))
vi.mock('@/store/useVelmora.ts', () => ({
  useVelmora: () => ({ state: { settings: { remoteControlPermissions: granted } } }),
}))
vi.mock('@/commands/shortcuts/shortcut-labels.ts', () => ({ useShortcutKbds: () => () => [] }))
const client = vi.hoisted(() => ({ isRemote: true }))
vi.mock('@/platform/backend-bridge.ts', () => ({ isRemoteControlClient: () => client.isRemote }))

test('a paired device sees only the entries that it is permitted to use', () => {
  const entries = [
    { label: 'Copy', action: 'copy' },
    // The permission `allowTerminals` includes running scripts.
    { label: 'Run', action: 'run', needs: 'allowScripts' },
    // Editing tasks requires the permission to read them.
    { label: 'Edit task', action: 'edit', needs: 'allowTaskWrite' },
  ] as const
  const labels = () =>
    useMenuItems()([entries, [entries[2]]], () => {}).map(group => group.map(({ label }) => label))
  expect(labels()).toEqual([['Copy', 'Run']])
  client.isRemote = false
  expect(labels()).toEqual([['Copy', 'Run', 'Edit task'], ['Edit task']])
})
