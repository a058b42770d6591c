/*
 * Turns the component off and on again and checks which canvases are registered afterwards. The
 * mocked renderer keeps them in a set, and the function it returns takes them out.
 */
import { mount } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { nextTick } from 'vue'

const lit = vi.hoisted(() => new Set<HTMLCanvasElement>())
vi.mock('./glow-renderer.ts', () => ({
  registerGlowEffect: ({ canvas }: { canvas: HTMLCanvasElement }) => (
    lit.add(canvas),
    () => lit.delete(canvas)
  ),
}))

it('shows the glow again when a turn begins during the fade-out of the last one', async () => {
  const { default: AiGenerationGlowEffect } = await import('./AiGenerationGlowEffect.vue')
  const glow = mount(AiGenerationGlowEffect, {
    props: { active: true },
    global: { stubs: { transition: false } },
  })
  await nextTick()
  expect(lit.size).toBe(1)
  await glow.setProps({ active: false })
  await glow.setProps({ active: true })
  await nextTick()
  // Comparing the element also catches a registration that belongs to a replaced canvas.
  expect([...lit]).toEqual([glow.find('canvas').element])
  glow.unmount()
})
