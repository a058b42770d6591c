/**
 * Puts counts of subagents and background tasks into one line of text that ends with what happens
 * to the panel. Three subagents with one active and one waiting read '3 subagents, 1 active, 1
 * needs you. Hide panel' while the panel is open.
 */
interface Counts {
  total: number
  active: number
  needsYou: number
  tasks: number
  runningTasks: number
}
const noun = (count: number, one: string) => `${one}${count === 1 ? '' : 's'}`

export function activityLabel(
  { active, needsYou, runningTasks, tasks, total }: Counts,
  isOpen: boolean,
): string {
  const parts: string[] = []
  if (total) {
    const agents =
      active === total
        ? `${total} active ${noun(total, 'subagent')}`
        : `${total} ${noun(total, 'subagent')}, ${active} active`
    parts.push(needsYou ? `${agents}, ${needsYou} needs you` : agents)
  }
  if (tasks) {
    const work = `${tasks} background ${noun(tasks, 'task')}`
    parts.push(runningTasks === tasks ? `${work} running` : `${work}, ${runningTasks} running`)
  }
  return [...(parts.length ? parts : ['Nothing running']), `${isOpen ? 'Hide' : 'Show'} panel`].join('. ')
}
/**
 * 99 is shown as it is, 100 becomes '99+'.
 */
export const cappedCount = (count: number): string => (count > 99 ? '99+' : String(count))
