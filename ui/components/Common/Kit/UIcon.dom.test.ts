import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import UIcon from './UIcon.ts'

test('only icons with a label are exposed to screen readers', () => {
  const isHidden = (attrs: Record<string, string>) =>
    mount(UIcon, { props: { name: 'i-lucide-check' }, attrs }).attributes('aria-hidden')
  expect(isHidden({ 'aria-label': 'Done' })).toBe('false')
  expect(isHidden({})).toBe('true')
})
