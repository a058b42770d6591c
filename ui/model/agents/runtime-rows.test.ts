/*
 * Checks how settings, registry and the list of available agents combine into rows, and how
 * enabling or disabling an agent affects the default for new threads. The registry and the custom
 * command share the id "beta" on purpose, to show which of them wins.
 */
import { expect, test } from 'vitest'
import { buildRuntimeRows, enableAgent, listRegistryOffers, takeFreeId } from './runtime-rows.ts'

const registry = [
  { id: 'alpha', name: 'Alpha', version: '1.2.0' },
  { id: 'beta', name: 'Beta', description: 'Writes tests' },
]
const custom = { id: 'beta', name: 'My Beta', command: 'node', args: ['beta.js'], env: {}, icon: null }

test('a custom command replaces the registry agent with the same id', () => {
  // The agent "gamma" is enabled but not in the registry, so its row has to manage without a
  // version.
  const settings = {
    customAgents: [custom],
    enabledRegistryAgents: [
      { id: 'alpha', env: {} },
      { id: 'beta', env: {} },
      { id: 'gamma', env: {} },
    ],
    ompExecutablePath: null,
  }
  const rows = buildRuntimeRows(settings, registry, [
    { id: 'alpha', name: 'Alpha' },
    { id: 'beta', name: 'Beta', availability: { state: 'unavailable' } },
    { id: 'gamma', name: 'Gamma', isFetched: false },
  ])
  // The registry's beta gives way to the custom command, which comes last. A row for omp appears
  // although neither the settings nor the available list name such an agent.
  expect(rows.map(({ id, command, status }) => [id, command, status])).toEqual([
    ['alpha', 'alpha 1.2.0', 'Installed'],
    ['gamma', 'gamma', 'Not fetched yet'],
    ['omp', 'omp', 'Not found'],
    ['beta', 'node beta.js', 'Not found'],
  ])
  // Nothing is left to offer: alpha is enabled, and beta is both enabled and a custom command.
  expect(listRegistryOffers(settings, registry, '')).toEqual([])
  // The search ignores case and outer spaces and also covers the description, "Writes tests".
  expect(
    listRegistryOffers({ customAgents: [], enabledRegistryAgents: [] }, registry, ' TESTS').map(
      ({ id }) => id,
    ),
  ).toEqual(['beta'])
})

// The default moves only when its agent isn't enabled and another one is. That includes a profile
// whose base was disabled, as in the second row. In the fourth row no agent remains, so the
// default stays. In the last row beta counts as present because it is a custom command.
test.each<[string, string[], string, object | null, string | undefined]>([
  ['alpha', [], 'beta', {}, 'beta'],
  ['alpha#work', ['alpha', 'beta'], 'alpha', null, 'beta'],
  ['alpha', ['alpha'], 'beta', {}, undefined],
  ['alpha', ['alpha'], 'alpha', null, undefined],
  ['beta', ['alpha'], 'gamma', {}, undefined],
])(
  'new threads begin with %s; with %j enabled, %s set to %j changes that to %s',
  (usual, ids, id, env, now) => {
    const settings = {
      // Its id is that of an agent in the registry.
      customAgents: usual === 'beta' ? [custom] : [],
      defaultAiProvider: usual,
      defaultAiModel: 'large',
      enabledRegistryAgents: ids.map(known => ({ id: known, env: {} })),
    }
    // A null env disables the agent, and an object enables it.
    const changed = enableAgent(settings, registry, id, env && {})
    // The model is reset to null together with a new provider. Undefined for both means that the
    // change leaves the defaults alone.
    expect([changed.defaultAiProvider, changed.defaultAiModel]).toEqual([now, now && null])
  },
)

test('takeFreeId appends a number to a taken id', () => {
  // Numbering starts at 1, and "a#work-1" is taken too, so 2 is the first free number.
  expect(takeFreeId('a#work', [{ id: 'a#work' }, { id: 'a#work-1' }])).toBe('a#work-2')
})
