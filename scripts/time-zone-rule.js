// A plugin of the linter: an `Intl.DateTimeFormat` keeps the time zone in which it was made, so after a journey one that is
// kept would show other hours and days.
const isFunction = ({ type }) => /Function/.test(type)
const isOnce = ({ type, callee }) => type === 'CallExpression' && callee.name === 'once'

/** At the top of a file, or what `once` returns from then on. */
function isKept(node) {
  for (let { parent } = node; parent; { parent } = parent) if (isFunction(parent)) return isOnce(parent.parent)
  return true
}

const isOnlyAsked = ({ parent }) => parent.property?.name === 'resolvedOptions'
const namesZone = ([, options]) => options?.properties?.some(({ key }) => key?.name === 'timeZone')

const keptTimeZone = {
  create: (context) => ({
    NewExpression(node) {
      const { callee, arguments: given } = node
      if (callee.object?.name !== 'Intl' || callee.property.name !== 'DateTimeFormat') return
      if (isKept(node) && !namesZone(given) && !isOnlyAsked(node))
        context.report({ node, message: 'It would keep the time zone of the start: use localDateFormat or dateFormat' })
    },
  }),
}

export default { meta: { name: 'yorv-dates' }, rules: { 'kept-time-zone': keptTimeZone } }
