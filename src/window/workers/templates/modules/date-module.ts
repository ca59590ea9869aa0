import { addTemplateDuration, formatTemplateDate, parseTemplateDate } from '../dates.ts'

const ISO_DAY = 'YYYY-MM-DD'

const referenceDate = (reference?: string, format = ISO_DAY) =>
  reference ? parseTemplateDate(reference, format) : new Date()

/** `tp.date` */
export const tpDateModule = () => ({
  now: (format = ISO_DAY, offset: number | string = 0, reference?: string, referenceFormat?: string) =>
    formatTemplateDate(addTemplateDuration(referenceDate(reference, referenceFormat), offset), format),
  tomorrow: (format = ISO_DAY) => formatTemplateDate(addTemplateDuration(new Date(), 1), format),
  yesterday: (format = ISO_DAY) => formatTemplateDate(addTemplateDuration(new Date(), -1), format),
  /** A day of the reference's week, which begins on Sunday. */
  weekday(format: string, weekday: number, reference?: string, referenceFormat?: string) {
    const date = referenceDate(reference, referenceFormat)
    return formatTemplateDate(addTemplateDuration(date, weekday - date.getDay()), format)
  },
})
