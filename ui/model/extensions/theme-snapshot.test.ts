/*
 * Checks which colour texts and object shapes the snapshot validation accepts. The cases start
 * from a complete theme made by `collectTheme` and vary one thing, so a refusal comes from that
 * one change.
 */
import { expect, test } from 'vitest'
import { collectTheme, validateThemeSnapshot } from './theme-snapshot.ts'

/**
 * Accepts every text used here, so the refusals below come from the validator's own rules.
 */
const isColor = (text: string) => !text.includes('nothing')
const withText = (color: string) => collectTheme('dark', name => (name === '--ui-text' ? color : '#123456'))

test.each([
  ['oklch(87.1% .006 286.286)', true],
  ['color-mix(in oklab, rgb(1 2 3 / 50%) 80%, #fff)', true],
  ['var(--secret)', false],
  ['url(https://a.example/x)', false],
  ['red; background: url(x)', false],
  ['', false],
  [' #fff', false],
  ['#fff "a"', false],
])('%j is accepted as a colour: %j', (color, expected) => {
  expect(validateThemeSnapshot(withText(color), isColor) !== null).toBe(expected)
})

test('a snapshot with extra keys or a computed value is refused', () => {
  const theme = withText('#fff') as Record<string, object>
  expect(validateThemeSnapshot({ ...theme, more: 1 }, isColor)).toBeNull()
  // The getter returns a valid colour, so only its being computed can cause the refusal.
  const computed = Object.defineProperty({ ...theme.primary }, '50', { get: () => '#fff', enumerable: true })
  expect(validateThemeSnapshot({ ...theme, primary: computed }, isColor)).toBeNull()
  expect(validateThemeSnapshot(theme, undefined)).toBeNull()
})
