// Nothing here calls it but `declaredTools.ts`: tools as plain function declarations, for hosts that talk to a provider
// without the model library.
import { z } from 'zod';
import type { DeclarationDifferences, DefinedTool } from './defineTool.ts';

export interface FunctionDeclaration {
  name: string;
  description: string;
  parameters: ParameterSchema & {
    type: 'object';
    properties: Record<string, ParameterSchema>;
    required: string[];
  };
}

/** Declarations go into a request in groups. */
export interface FunctionDeclarationGroup {
  functionDeclarations: FunctionDeclaration[];
}

/** The part of JSON Schema that every provider accepts in a function declaration. */
export interface ParameterSchema {
  type: 'string' | 'number' | 'boolean' | 'array' | 'object';
  description?: string;
  enum?: string[];
  items?: ParameterSchema;
  properties?: Record<string, ParameterSchema>;
  required?: string[];
  default?: unknown;
  maxLength?: number;
  maxItems?: number;
  nullable?: boolean;
}

/** The declarations of those tools that have one, in the order given. */
export function toDeclarations(tools: DefinedTool[]): FunctionDeclaration[] {
  return tools.filter(tool => tool.declaration !== false).map(toDeclaration);
}

export function toDeclaration(tool: DefinedTool): FunctionDeclaration {
  const { name, description, declaration } = tool;
  if (declaration === false) throw new Error(`The tool ${name} has no declaration`);
  let parameters: FunctionDeclaration['parameters'] | undefined;
  return {
    name,
    description: declaration.description ?? description,
    // Written out when first read: for all the tools together it takes a tenth of a second of the page's start.
    get parameters() {
      parameters ??= describeParameters(tool, declaration);
      return parameters;
    },
  };
}

function describeParameters(
  { name, inputSchema }: DefinedTool,
  declaration: DeclarationDifferences,
): FunctionDeclaration['parameters'] {
  // This dialect writes "or null" as a keyword, which is how declarations know it.
  const schema = z.toJSONSchema(inputSchema, { target: 'openapi-3.0', io: 'input' }) as RawSchema;
  applyDifferences(schema, declaration, name);
  const { properties = {}, required = [] } = toParameter(schema, name);
  return { type: 'object', properties, required };
}

interface RawSchema {
  type?: string;
  properties?: Record<string, RawSchema>;
  items?: RawSchema;
  required?: string[];
  [keyword: string]: unknown;
}

const COPIED_KEYWORDS = new Set([
  'description',
  'enum',
  'required',
  'default',
  'maxLength',
  'maxItems',
  'nullable',
]);
const PARAMETER_TYPES: unknown[] = ['string', 'number', 'boolean', 'array', 'object'];

function toParameter(schema: RawSchema, path: string): ParameterSchema {
  const type = schema.type === 'integer' ? 'number' : schema.type;
  // A silently loosened field would tell the model less than the handler expects.
  if (!PARAMETER_TYPES.includes(type)) {
    throw new Error(`${path} has no single type, so a declaration cannot hold it: omit it there`);
  }
  const parameter = {
    type,
    ...Object.fromEntries(Object.entries(schema).filter(([keyword]) => COPIED_KEYWORDS.has(keyword))),
  } as ParameterSchema;
  if (schema.items) parameter.items = toParameter(schema.items, path);
  if (schema.properties) {
    parameter.properties = Object.fromEntries(
      Object.entries(schema.properties).map(([field, value]) => [
        field,
        toParameter(value, `${path}.${field}`),
      ]),
    );
  }
  return parameter;
}

function applyDifferences(schema: RawSchema, differences: DeclarationDifferences, tool: string): void {
  const { omit = [], required = [], defaults = {} } = differences;
  for (const path of omit) {
    const { properties, owner, field } = locate(schema, path, tool);
    delete properties[field];
    owner.required = owner.required?.filter(name => name !== field);
  }
  for (const path of required) {
    const { properties, owner, field } = locate(schema, path, tool);
    owner.required = Object.keys(properties).filter(name => name === field || owner.required?.includes(name));
  }
  for (const [path, value] of Object.entries(defaults)) {
    const { properties, field } = locate(schema, path, tool);
    properties[field].default = value;
  }
}

function locate(schema: RawSchema, path: string, tool: string) {
  const parents = path.split('.');
  const field = parents.pop()!;
  let owner: RawSchema | undefined = schema;
  for (const parent of parents) {
    owner = owner?.properties?.[parent];
    while (owner?.items) owner = owner.items;
  }
  const properties = owner?.properties;
  // A renamed field must not leave its difference behind without effect.
  if (!owner || !properties?.[field]) throw new Error(`The tool ${tool} has no field ${path}`);
  return { owner, properties, field };
}
