import { nextTick, ref } from 'vue'
import { expect, test } from 'vitest'
import { useNextCommit } from './useNextCommit.ts'

test('a commit that is asked for while another is made follows it, and the same key twice is one', async () => {
  const [message, isCommitting] = [ref('Notes'), ref(false)]
  const { inTurn, noteSent } = useNextCommit(message, isCommitting)
  const made: string[] = []
  const press = () => inTurn(() => made.push(message.value))
  await press()
  isCommitting.value = true
  noteSent('Notes')
  void press()
  // Written on before the field is empty.
  message.value = 'NotesRest of it'
  void press()
  message.value = 'Rest of it'
  isCommitting.value = false
  await nextTick()
  await nextTick()
  expect(made).toEqual(['Notes', 'Rest of it'])
})
