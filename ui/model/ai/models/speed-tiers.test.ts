/*
 * Checks that differently spelled speed values become common tiers, and that stepping through the
 * tiers wraps around.
 */
import { normalizeSpeedTier } from '@shared/ai/speed-tier.ts'
import { expect, test } from 'vitest'
import { formatSpeedTierLabel, getSpeedTierOptions, nextSpeedTier } from './speed-tiers.ts'

test('speed options with different names and values become the same tiers', () => {
  expect([' Standard ', 'ON', 'Flex', null].map(normalizeSpeedTier)).toEqual([null, 'fast', 'Flex', null])
  expect(formatSpeedTierLabel('priority_high')).toBe('Priority high')
  const options = ['priority', 'fast', 'default', 'none'].map(value => ({ value, name: value.toUpperCase() }))
  const option = { id: 'service_tier', name: 'Tier', category: null, currentValue: 'fast' }
  const choice = getSpeedTierOptions([{ ...option, selectOptions: { type: 'ungrouped', options } }])!
  // 'default' and 'none' both become the null tier, so they give one "Standard", moved to the
  // front. 'PRIORITY' keeps the agent's own name.
  expect(choice.tiers.map(({ name }) => name)).toEqual(['Standard', 'PRIORITY', 'Fast'])
  // 'on' means 'fast', at index 2 of 3, so the next index is (2 + 1) % 3 = 0, the standard speed.
  expect(nextSpeedTier('on', choice)).toEqual({ next: null })
  // An unknown value has index -1, so the next is index 0 as well.
  expect(nextSpeedTier('unknown', choice)).toEqual({ next: null })
})
