import { afterEach, expect, test, vi } from 'vitest'
import { BackendUnavailableError, createInitialBackendHealthSnapshot } from '@shared/backend-health.ts'
import type { UpdateStatus } from '@shared/update-types.ts'
import { detectInstallKind } from './install-kind.ts'
import { checkManualUpdate } from './manual-check.ts'
import { parseUpdateSettings, resolveUpdateFeed } from './update-feed.ts'
import { createUpdateService } from './update-service.ts'
import { isNewer } from '@shared/versions.ts'

test.each([
  ['1.2.3', '1.2.3-beta.2', true],
  ['1.2.3-beta.11', '1.2.3-beta.2', true],
  ['1.2.3-beta', '1.2.3-2', true],
  ['1.2.3-beta.1', '1.2.3-beta', true],
  ['v2.0.0', '1.9.9', true],
  ['1.10.0', '1.9.0', true],
  ['1.2.3+build.5', '1.2.3', false],
  ['1.2.3', '1.2.3', false],
  ['1.2.2', '1.2.3', false],
])('%s is newer than %s: %s', (next, current, expected) => {
  expect(isNewer(next, current)).toBe(expected)
})
test.each(['01.2.3', '1.2', '1.2.3-01', '99999999999999999999.0.0', ''])('%s is no version', text => {
  expect(() => isNewer(text, '1.0.0')).toThrow('Invalid macOS update metadata version')
})

const HTTPS = 'Update feed must use HTTPS or localhost without credentials'
test.each([
  [{ enabled: false }, null, undefined],
  [{}, null, 'No official update feed configured'],
  [{ provider: 'github', owner: 'a b', repo: 'x' }, null, 'Enter a GitHub owner and repository'],
  [{ provider: 'github', owner: 'a'.repeat(101), repo: 'x' }, null, 'Enter a GitHub owner and repository'],
  [
    { provider: 'github', owner: ' me ', repo: 'it' },
    { provider: 'github', owner: 'me', repo: 'it' },
    undefined,
  ],
  [
    { provider: 'generic', url: 'http://localhost:1/x//' },
    { provider: 'generic', url: 'http://localhost:1/x' },
    undefined,
  ],
  [{ provider: 'generic', url: 'http://example.org/x' }, null, HTTPS],
  [{ provider: 'generic', url: 'https://me@example.org/x' }, null, HTTPS],
  [{ provider: 'generic', url: 'https://example.org/x?a' }, null, HTTPS],
])('the settings %j lead to the feed %j', (stored, feed, reason) => {
  expect(resolveUpdateFeed(parseUpdateSettings(stored), '')).toEqual({ feed, ...(reason && { reason }) })
})
test.each([
  [0, 1],
  [500, 168],
  [2.5, 3],
  ['x', 4],
])('looks every %j hours as every %j', (given, hours) => {
  expect(parseUpdateSettings({ checkIntervalHours: given }).checkIntervalHours).toBe(hours)
})

test('a system package is updated by the package manager', () => {
  const deb = {
    packaged: true,
    platform: 'linux',
    flatpak: false,
    appImage: false,
    packageType: 'deb',
  } as const
  expect(detectInstallKind({ ...deb, pkexec: true }).supported).toBe(true)
  expect(detectInstallKind({ ...deb, pkexec: false }).reason).toContain('package manager')
  expect(detectInstallKind({ ...deb, pkexec: true, flatpak: true }).reason).toContain('Flatpak')
})

afterEach(() => void vi.useRealTimers())

test('a newer version is reported with its download URL, unless it is a pre-release', async () => {
  const check = (body: unknown, status = 200) =>
    checkManualUpdate({ provider: 'generic', url: 'https://example.org/feed' }, '1.0.0', async address =>
      address === 'https://example.org/feed/mac-version.json'
        ? { status, body }
        : { status: 404, body: null },
    )
  const url = 'https://example.org/orvo'
  expect(await check({ version: '2.0.0', url, notes: 'Faster' })).toEqual({
    state: 'manual_update',
    version: '2.0.0',
    url,
    notes: 'Faster',
  })
  expect(await check({ version: '2.0.0-beta.1', url })).toMatchObject({ state: 'up_to_date', version: null })
  for (const wrong of [{ version: '2.0.0', url: 'http://example.org/orvo' }, 'no record', null])
    await expect(check(wrong)).rejects.toThrow('Invalid macOS update metadata')
  await expect(check({}, 503)).rejects.toThrow('Update check failed (HTTP 503)')
})

test('checks half a minute after the start and then at every interval, and ignores a backend that is still starting', async () => {
  vi.useFakeTimers()
  const seen: UpdateStatus[] = []
  let away = true
  const checkManually = vi.fn(async () => ({ state: 'up_to_date' as const }))
  const service = createUpdateService({
    kind: { supported: false, manual: true, reason: 'By hand' },
    officialUrl: 'https://example.org/desktop',
    async readSettings() {
      if (away) throw new BackendUnavailableError(createInitialBackendHealthSnapshot())
      return parseUpdateSettings({ checkIntervalHours: 1 })
    },
    checkManually,
    publish: status => seen.push(status),
  })
  service.start()
  await vi.advanceTimersByTimeAsync(6000)
  expect(seen).toEqual([])
  away = false
  await vi.advanceTimersByTimeAsync(30_000)
  expect(checkManually).toHaveBeenCalledTimes(1)
  expect(seen.map(({ state }) => state)).toEqual(['idle', 'checking', 'up_to_date'])
  await vi.advanceTimersByTimeAsync(59 * 60_000)
  expect(checkManually).toHaveBeenCalledTimes(1)
  await vi.advanceTimersByTimeAsync(2 * 60_000)
  expect(checkManually).toHaveBeenCalledTimes(2)
  service.dispose()
})

test('a check fails if the backend ends before it answers', async () => {
  const service = createUpdateService({
    kind: { supported: false, manual: true, reason: '' },
    officialUrl: 'https://example.org/desktop',
    readSettings: async () => parseUpdateSettings({}),
    async checkManually() {
      throw new BackendUnavailableError(createInitialBackendHealthSnapshot(), 'It ended.')
    },
    publish() {},
  })
  expect(await service.check()).toMatchObject({ state: 'error', message: 'It ended.' })
  service.dispose()
})

test('a slow response is ignored if the feed was changed meanwhile', async () => {
  let url = 'https://old.example.org'
  const answers = new Map<string, (found: Partial<UpdateStatus>) => void>()
  const service = createUpdateService({
    kind: { supported: false, manual: true, reason: '' },
    officialUrl: '',
    readSettings: async () => parseUpdateSettings({ provider: 'generic', url }),
    checkManually: feed =>
      new Promise(resolve => answers.set(feed.provider === 'generic' ? feed.url : '', resolve)),
    publish() {},
  })
  const checked = service.check()
  await expect.poll(() => answers.has(url)).toBe(true)
  url = 'https://new.example.org'
  await service.refresh()
  answers.get('https://old.example.org')!({ state: 'manual_update', version: '9.0.0' })
  await expect.poll(() => answers.has(url)).toBe(true)
  answers.get(url)!({ state: 'up_to_date' })
  expect(await checked).toMatchObject({ state: 'up_to_date', version: null })
  service.dispose()
})
