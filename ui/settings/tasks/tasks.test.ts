/*
 * Tests how task sizes get ids and are retired, how overrides are counted and cleared, and which
 * rows the settings search shows. The tests run the real functions on default settings with small
 * changes, without mocks.
 */
import { defaultTaskSizes } from '@shared/task-sizes.ts'
import { expect, it } from 'vitest'
import { createSettingsSearchContext, getSettingsDefaults } from '../search/entry.ts'
import { defaultTaskSettings } from '@shared/settings/task-settings.ts'
import { countTaskSizeOverrides, setTaskSettingsFieldValue } from './field-values.ts'
import { findTaskStepModeField, taskSettingsSubtabOfFieldId } from './fields.ts'
import { taskSettingsSearchEntries } from './search-entries.ts'
import { makeTaskSizeId, retireTaskSize } from './sizes.ts'

const sizes = defaultTaskSizes()

// The cases cover accents, a letter that becomes two, a label with nothing usable, an id that is
// taken, and the cut at 20 characters.
it.each([
  ['Épique!', 'epique'],
  ['Straße', 'strasse'],
  ['…', 'size'],
  ['M', 'm-2'],
  ['A label of more than twenty letters', 'a-label-of-more-than'],
])('makes an id of the label %s', (label, id) => {
  expect(makeTaskSizeId(label, sizes)).toBe(id)
})

it('a deleted size is removed everywhere except from the list of deleted ones', () => {
  const settings = {
    ...defaultTaskSettings(),
    sizes: [...sizes, { id: 'xs', label: 'XS' }],
    projectOverrides: { a: { defaultSize: 'xs' }, b: { defaultSize: 'xs', reviewPlans: true } },
  }
  // The second call finds the id already retired, which shows that it isn't listed twice.
  const twice = retireTaskSize(retireTaskSize(settings, 'xs'), 'xs')
  expect(twice).toMatchObject({ retiredSizes: ['xs'], sizes, projectOverrides: { b: { reviewPlans: true } } })
  // `toMatchObject` accepts extra keys, so only this check proves that project `a`, left without
  // overrides, is gone.
  expect(Object.keys(twice.projectOverrides)).toEqual(['b'])
})

it("counts only values that apply to the size's shape", () => {
  // Just one of these two values applies to the shape of `xl`, so the expected count is 1 and not
  // 2.
  const override = { sizes: { xl: { maxReviewIterations: 1, minWorkstreams: 3 } } }
  expect(countTaskSizeOverrides(override, sizes)).toBe(1)
})

it("removing a step's last value removes the step", () => {
  const field = findTaskStepModeField('review')
  const record = setTaskSettingsFieldValue({ reviewPlans: true }, field, 'human')
  expect(record).toEqual({ reviewPlans: true, stepModes: { review: 'human' } })
  // Clearing the only step mode must also remove `stepModes`, not leave an empty object behind.
  expect(setTaskSettingsFieldValue(record, field, null)).toEqual({ reviewPlans: true })
})

it('fields that another setting reveals get rows, and each row is in the section that shows it', () => {
  // Builds the search rows for settings that differ only in `noEnvOverrides`.
  const list = (noEnvOverrides: boolean) => {
    const defaults = getSettingsDefaults()
    const settings = { ...defaults, tasks: { ...defaults.tasks, noEnvOverrides } }
    return taskSettingsSearchEntries(createSettingsSearchContext(settings))
  }
  const before = new Set(list(false).map(({ id }) => id))
  // Keeps the rows that appear only when the setting is on, in their displayed order.
  const revealed = list(true).flatMap(({ id }) => (before.has(id) ? [] : id))
  expect(revealed).toEqual([
    'tasks.no-env-post-completion-action',
    'tasks.no-env-branch-checkout',
    'tasks.no-env-branch-push',
  ])
  expect(list(true).every(({ id, subTab }) => subTab === taskSettingsSubtabOfFieldId(id))).toBe(true)
})
