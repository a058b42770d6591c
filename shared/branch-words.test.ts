import { expect, it } from 'vitest'
import { nameFromTitle } from './branch-words.ts'

it.each([
  ['Fix the cart', 'fix-the-cart'],
  ["Don't empty the cart / the list before it is paid", 'dont-empty-the-cart-the-list-before-it'],
  ['Donaudampfschifffahrtsgesellschaftskapitänsmütze', 'donaudampfschifffahrtsgesellschaftskapit'],
  ['ログイン画面のバグを直してください', 'ログイン画面のバグを直して'],
  ['12 ログイン画面のバグを直してください', '12-ログイン画面のバグを直し'],
  ['Исправь падающие тесты', 'исправь-падающие'],
  ['أصلح الاختبارات', 'أصلح-الاختبارات'],
  ['❤️ Δοκιμές', 'δοκιμές'],
  ['?!', ''],
])('makes a name of %j', (title, name) => {
  expect(nameFromTitle(title)).toBe(name)
})
