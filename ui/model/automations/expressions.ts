import { isValidVariablePath, templateSpans } from '@shared/automation-templates.ts'

export interface WrittenExpression {
  source: string
  from: number
  to: number
}
/** What the backend has to judge: names and their parts are always right. */
export function listExpressions(text: string, isExpression: boolean): WrittenExpression[] {
  if (!isExpression || text.includes('{{'))
    return templateSpans(text).filter(({ source }) => source && !isValidVariablePath(source))
  const source = text.trim()
  return source ? [{ source, from: 0, to: text.length }] : []
}
