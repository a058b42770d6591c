import { invokeBackend } from '@/platform/backend-bridge.ts'

const MOST_ANSWERS = 200
const answers = new Map<string, Promise<string | null>>()

/**
 * Returns the error in an automation's expression, or null if it is valid. Results are cached. Without a reply from the backend,
 * the expression counts as valid.
 */
export function judgeExpression(source: string): Promise<string | null> {
  const known = answers.get(source)
  if (known) return known
  const answer = invokeBackend('automation_validate_expression', { source }).then(
    ({ error, ok }) => (ok ? null : error || 'Invalid expression'),
    () => {
      answers.delete(source)
      return null
    },
  )
  answers.set(source, answer)
  if (answers.size > MOST_ANSWERS) answers.delete(answers.keys().next().value!)
  return answer
}
