import { buildAll } from './build.js'

/** Tests start the real helper processes, and those must be built. */
export default () => buildAll(['processes'])
