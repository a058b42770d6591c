import { join } from 'node:path'
import { applicationData } from '@system/places.ts'

/** The folder of this profile's data. The host sets it; a backend that was started by hand uses the default. */
export const dataFolder = (): string => process.env.ORVO_DATA || join(applicationData(), 'Orvo', 'data')
