import { z } from 'zod';

/** A tool as the model library takes it. It carries no name: its key in the tool set is the name. */
export interface AiToolDefinition<Schema extends z.ZodObject = z.ZodObject> {
  description: string;
  /** Offered to the model as JSON Schema, and checks and completes the arguments the model sends. */
  inputSchema: Schema;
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
