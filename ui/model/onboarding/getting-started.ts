import { pluralizeCount } from '@shared/count-text.ts'
import { CHECKLIST_STEP_IDS, type ChecklistStepId } from './checklist.ts'

export interface GettingStartedStep {
  id: ChecklistStepId
  title: string
  subtitle: string
}
const TEXTS: Record<ChecklistStepId, readonly [title: string, subtitle: string]> = {
  addProject: ['Add a project', ''],
  connectAgent: ['Connect an agent', ''],
  runScript: ['Run a script', 'Open a script from the Explorer and run it'],
  splitPane: ['Split a pane', 'Put a terminal next to your script'],
  askAgent: ['Ask an agent for a change', 'Every file it edits gets an Undo'],
  commit: ['Review and commit', 'Stage hunks in the commit pane'],
  findAnything: ['Find anything', 'The command palette reaches every action'],
}
export const gettingStartedSteps: readonly GettingStartedStep[] = CHECKLIST_STEP_IDS.map(id => ({
  id,
  title: TEXTS[id][0],
  subtitle: TEXTS[id][1],
}))

export function checklistProgress(done: readonly string[]): { done: number; total: number } {
  return {
    done: gettingStartedSteps.filter(({ id }) => done.includes(id)).length,
    total: gettingStartedSteps.length,
  }
}
export function nextChecklistStep(done: readonly string[]): GettingStartedStep | null {
  return gettingStartedSteps.find(({ id }) => !done.includes(id)) ?? null
}
export function checklistStepSubtitle({ id, subtitle }: GettingStartedStep, projects: number): string {
  return id === 'addProject' ? pluralizeCount(projects, 'project') : subtitle
}
