import { h, type Ref, type VNode } from 'vue'

export type CheckboxMark = 'check' | 'dash'
const PATHS: Record<CheckboxMark, string> = { check: 'M3.5 8.5l3 3 6-7', dash: 'M4 8h8' }

function drawMark(mark: CheckboxMark): VNode {
  return h(
    'svg',
    {
      viewBox: '0 0 16 16',
      fill: 'none',
      stroke: 'currentColor',
      'stroke-width': 2,
      'stroke-linecap': 'round',
      'stroke-linejoin': 'round',
      'aria-hidden': 'true',
      'data-checkbox-mark': mark,
    },
    h('path', { d: PATHS[mark], pathLength: 1 }),
  )
}

/**
 * Icons for a checkbox. While a box with a dash is being cleared, the UI library would show a check mark. These keep the last
 * mark.
 */
export function checkboxMarkIcons(mark: Readonly<Ref<CheckboxMark>>): {
  check: () => VNode
  mixed: () => VNode
} {
  return { check: () => drawMark(mark.value), mixed: () => drawMark('dash') }
}
