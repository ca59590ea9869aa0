export { createConnectorRegistry } from './connector-registry.ts'
export { toolsOf, type ToolRunner } from './define-tool.ts'
export { createToolRegistry } from './tool-registry.ts'
