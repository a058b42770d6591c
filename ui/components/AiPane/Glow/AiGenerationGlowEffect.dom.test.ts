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

it('lights up again when the next turn begins while the light of the last one fades', async () => {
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
  expect([...lit]).toEqual([glow.find('canvas').element])
  glow.unmount()
})
