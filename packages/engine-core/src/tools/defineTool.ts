import { z } from 'zod';

/** A tool as the model library takes it. It carries no name: its key in the tool set is the name. */
export interface AiToolDefinition<Schema extends z.ZodObject = z.ZodObject> {
  description: string;
  /** Offered to the model as JSON Schema, and checks and completes the arguments the model sends. */
  inputSchema: Schema;
}

/** A tool as a plain function declaration, for hosts that talk to a provider without the model library. */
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

/**
 * What a tool's declaration does differently from its schema. A nested field is named by its path, in which
 * lists take no part of their own: `steps.criteria.check`.
 */
export interface DeclarationDifferences {
  omit?: string[];
  /** Fields that the schema leaves optional. */
  required?: string[];
  defaults?: Record<string, unknown>;
  description?: string;
}

/** One tool as its module defines it, from which both forms follow. */
export interface DefinedTool<Schema extends z.ZodObject = z.ZodObject> extends AiToolDefinition<Schema> {
  name: string;
  /** What the user reads while the tool works. Tools without one show nothing or say more in their own way. */
  label?: string;
  /** False for a tool that exists for the model library only. */
  declaration: DeclarationDifferences | false;
}

interface ToolOptions {
  label?: string;
  declaration?: DeclarationDifferences | false;
}

export function defineTool<Schema extends z.ZodObject>(
  name: string,
  description: string,
  inputSchema: Schema,
  { label, declaration = {} }: ToolOptions = {},
): DefinedTool<Schema> {
  return { name, description, inputSchema, label, declaration };
}

/** The tools in the form the model library takes, in the order given. */
export function toToolSet(tools: DefinedTool[]): Record<string, AiToolDefinition> {
  return Object.fromEntries(
    tools.map(({ name, description, inputSchema }) => [name, { description, inputSchema }]),
  );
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

/** What agents tell along with every action. The prompt explains it, once for all tools. */
const narrationFields = { intent: z.string(), screen: z.string() };

export const withIntentFields = (tool: DefinedTool): DefinedTool => ({
  ...tool,
  inputSchema: z.object({ ...narrationFields, ...tool.inputSchema.shape }),
});

/**
 * A schema that checks the same and explains nothing: for a record that a tool holds several times, since models read
 * each explanation again at every call.
 */
export function withoutDescriptions<Schema extends z.ZodType>(schema: Schema): Schema {
  return copyUndescribed(schema) as z.ZodType as Schema;
}

function copyUndescribed(schema: z.core.$ZodType): z.core.$ZodType {
  if (schema instanceof z.ZodObject) {
    const fields = Object.entries(schema.shape).map(([name, field]) => [name, copyUndescribed(field)]);
    return schema.clone({ ...schema.def, shape: Object.fromEntries(fields) });
  }
  if (schema instanceof z.ZodArray)
    return schema.clone({ ...schema.def, element: copyUndescribed(schema.element) });
  if (schema instanceof z.ZodOptional)
    return schema.clone({ ...schema.def, innerType: copyUndescribed(schema.unwrap()) });
  return z.core.clone(schema, schema._zod.def);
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
