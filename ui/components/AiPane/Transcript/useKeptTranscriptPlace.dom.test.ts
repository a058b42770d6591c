/*
 * Checks that a thread's scroll position is stored when its view goes away and restored when it is
 * opened again. Each visit mounts a new view with its own scroller in the same pane, so the
 * position can survive only in the stored place.
 */
import { createBoundLeaf } from '@shared/workspace/layout-tree.ts'
import { flushPromises, mount } from '@vue/test-utils'
import { defineComponent, h, ref, shallowRef } from 'vue'
import { expect, test } from 'vitest'
import { type PaneScope, providePaneScope } from '@/components/Common/Panes/pane-scope.ts'
import { createWorkspaceTab, state } from '@/store/app/state.ts'
import { getPaneRevealRequests, requestPaneReveal } from '@/store/workspace/panes/pane-reveal.ts'
import { useKeptTranscriptPlace } from './useKeptTranscriptPlace.ts'

const TURN_PX = 1000
/** A 500 px high view of three turns, scrolled to `scrollTop`. */
function createTranscript(scrollTop: number): HTMLElement {
  const scroller = document.createElement('div')
  Object.assign(scroller, { scrollTop })
  // Without a height the view counts as hidden, and no position would be stored on leaving.
  Object.defineProperty(scroller, 'clientHeight', { value: 500 })
  scroller.getBoundingClientRect = () => new DOMRect(0, 40, 400, 500)
  for (const [index, id] of ['a', 'b', 'c'].entries()) {
    const turn = scroller.appendChild(document.createElement('div'))
    Object.assign(turn.dataset, { turnId: id, contextRole: 'assistant' })
    // At 1300, turn b begins 300 px above the view's upper edge, and that is what gets stored. In
    // a new view at 2500 it begins 1500 px above, so the view scrolls to 2500 - 1500 + 300 = 1300.
    turn.getBoundingClientRect = () => new DOMRect(0, 40 + index * TURN_PX - scroller.scrollTop, 400, TURN_PX)
  }
  return scroller
}

test('a reopened thread keeps its scroll position, or shows its end if it was there', async () => {
  const pane = createBoundLeaf()
  state.tabs = [{ ...createWorkspaceTab(), root: pane }]
  // 2500 is the very end: three turns of 1000 px less the 500 px of the view.
  async function visit(thread: string, opensAt = 2500) {
    const scroller = createTranscript(opensAt)
    const showJumpToLatest = ref(false)
    function scrollToOffset(top: number): void {
      // The flag marks that the person has left the end. Without it, leaving would store no
      // position.
      showJumpToLatest.value = true
      scroller.scrollTop = top
    }
    const View = defineComponent(() => {
      const view = {
        showJumpToLatest,
        scrollRef: shallowRef(scroller),
        scrollToOffset,
        ensureTurnRendered: () => true,
      }
      useKeptTranscriptPlace(thread, view)
      return () => null
    })
    const shown = mount(
      defineComponent(() => {
        providePaneScope({ paneId: pane.id, host: { kind: 'workspace' } } as PaneScope)
        return () => h(View)
      }),
    )
    // The position is restored after a further tick, so it can't be checked right after mounting.
    await flushPromises()
    return {
      place: () => [scroller.scrollTop, showJumpToLatest.value],
      scrollToOffset,
      showJumpToLatest,
      leave: () => shown.unmount(),
    }
  }
  const first = await visit('ai:1')
  first.scrollToOffset(1300)
  first.leave()
  const other = await visit('ai:2')
  expect(other.place()).toEqual([2500, false])
  other.leave()

  // A waiting request to show the last turn takes precedence over the stored 1300, so the view
  // stays at its end.
  requestPaneReveal(state, pane.id, 'lastTurn')
  const news = await visit('ai:1')
  expect(news.place()).toEqual([2500, false])
  // Leaving from the end would clear the stored position, so the test scrolls up again. The
  // request must also be removed, or it would prevent the next restore.
  news.scrollToOffset(1300)
  news.leave()
  getPaneRevealRequests(state).clear()

  const again = await visit('ai:1')
  expect(again.place()).toEqual([1300, true])
  // The offset is still 1300, but the flag decides: the stored position is cleared, and the thread
  // opens at its end.
  again.showJumpToLatest.value = false
  again.leave()
  expect((await visit('ai:1')).place()).toEqual([2500, false])
})
