import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { nextTick } from 'vue'
import ConfirmationModal from '@/components/Common/ConfirmationModal.vue'
import type { AiUsageBudgetBlock } from '@shared/ai-usage/budget-block.ts'
import { createAppState } from '@/store/app/state.ts'
import { budgetAskQueueFor } from '@/store/ai/prompts/budget-check.ts'
import AiUsageBudgetConfirm from './AiUsageBudgetConfirm.vue'

const blockOf = (providerId: string, budgetUsd: number, windowId = 'budget:daily'): AiUsageBudgetBlock => ({
  providerId,
  windowId,
  action: 'askFirst',
  spentUsd: 9,
  budgetUsd,
  resetsAtMs: 0,
})

it('asks one question at a time, and only "Send" confirms it', async () => {
  const guard = budgetAskQueueFor(createAppState())
  const agents = [{ id: 'one', name: 'Agent One' }]
  const wrapper = mount(AiUsageBudgetConfirm, {
    props: { guard, agents },
    global: { stubs: { ConfirmationModal: true } },
  })
  const modal = () => wrapper.getComponent(ConfirmationModal)
  const shown = () => [modal().props('open'), modal().props('title')]
  const answers = [
    guard.ask(blockOf('one', 7.5)),
    guard.ask(blockOf('two', 5, 'budget:weekly')),
    guard.ask(blockOf('one', 5)),
  ]
  await nextTick()
  expect(shown()).toEqual([true, 'Agent One spent its $7.5 daily budget. Send anyway?'])
  modal().vm.$emit('close', true)
  await nextTick()
  expect(shown()).toEqual([true, 'two spent its $5 weekly budget. Send anyway?'])
  modal().vm.$emit('close', false)
  await nextTick()
  wrapper.unmount()
  expect(await Promise.all(answers)).toEqual([true, false, false])
})
