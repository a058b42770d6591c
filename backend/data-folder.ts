import { join } from 'node:path'
import { applicationData } from '@system/places.ts'

/** Returns the folder with this profile's data. The host names it. A backend that was started by hand uses the usual one. */
export const dataFolder = (): string => process.env.ORVO_DATA || join(applicationData(), 'Orvo', 'data')
