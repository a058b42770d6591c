/*
 * Checks what the edit dialog saves when its kept text was written over a description that has
 * changed since. Each row is one answer to the question: true keeps both texts, 'secondary' keeps
 * only the person's own, and false saves nothing. The stubbed frame hands back the submit function
 * that the dialog passes to it.
 */
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { defineComponent } from 'vue'
import { setConfirmationPresenter } from '@/store/app/confirmation.ts'
import PullRequestEditDialog from './PullRequestEditDialog.vue'

const PullRequestDialogFrame = defineComponent({
  name: 'PullRequestDialogFrame',
  props: { submit: { type: Function, required: true } },
  emits: ['close'],
  setup: () => () => null,
})

test.each([
  { answer: true as const, saved: ['Mine\n\nTheirs'] },
  { answer: 'secondary' as const, saved: ['Mine'] },
  { answer: false as const, saved: [] },
])(
  "a description that was changed elsewhere isn't replaced without asking: $answer",
  async ({ answer, saved }) => {
    // Holds the bodies that reach saveAction. There push returns the new length, so `> 0` reports
    // each save as successful.
    const sent: (string | undefined)[] = []
    let questions = 0
    setConfirmationPresenter(async () => (questions++, answer))
    const dialog = mount(PullRequestEditDialog, {
      props: {
        pullRequest: { summary: { title: 'Plums', number: 7 }, body: 'Theirs', baseRef: 'main' } as never,
        written: { body: 'Mine', over: 'Before' },
        readBody: async () => 'Theirs',
        saveAction: async ({ body }) => sent.push(body) > 0,
      },
      global: { stubs: { PullRequestDialogFrame } },
    })
    const submit = () => dialog.findComponent(PullRequestDialogFrame).props('submit')() as Promise<boolean>
    // If the person chooses to keep both texts, the first submit only combines them, so that the result can be checked.
    expect(await submit()).toBe(answer === 'secondary')
    // The second submit sends the combined text and must not ask again, so the count of questions
    // stays 1.
    if (answer === true) await submit()
    expect([sent, questions]).toEqual([saved, 1])
  },
)
