import { expect, it } from 'vitest'
import { shortSlug } from './agent-ids.ts'

it.each([
  ['Fix the cart', 20, 'fix-the-cart'],
  ['Empty the cart after paying', 20, 'empty-the-cart-after'],
  ['Empty the cart after paying', 19, 'empty-the-cart'],
  ['Donaudampfschifffahrt', 8, 'donaudam'],
])('shortens %j to %i letters without cutting a word if possible', (name, max, slug) => {
  expect(shortSlug(name, max)).toBe(slug)
})
