/*
 * Checks the tools offered in a request and yields a refusal with status 400 for each fault it
 * finds, worded after the service in question. Faults of the tool choice come first; then each
 * tool in turn is checked for a repeated name and for its own declaration, through tables keyed by
 * provider. The OpenAI and Google checks also walk the nested schemas, while the Anthropic one
 * stays at the top level. Everything is a generator, so nothing is checked until the caller
 * iterates, and a caller that stops early skips the rest.
 */
import type { OfferedTool, Provider, SentRequest } from './conversation.ts';
import { asList, asRecord, isRecord, type JsonRecord } from './json.ts';
import { type Refusal, refusal } from './wireFormat.ts';

/** What the services refuse about the declarations of the offered tools. */
export function* toolFaults(provider: Provider, { tools, toolChoice }: SentRequest): Generator<Refusal> {
  const names = tools.map(tool => tool.name);
  if (typeof toolChoice === 'object' && !names.includes(toolChoice.name)) {
    yield refusal(400, `Tool '${toolChoice.name}' not found in provided tools`);
  }
  if (toolChoice === 'required' && tools.length === 0) {
    yield refusal(400, "'tool_choice' is only allowed when 'tools' are specified.");
  }
  for (const [index, tool] of tools.entries()) {
    // `indexOf` gives the first place of a name, so the first holder passes and each later one is
    // refused: in a, b, a the tool at index 2 finds 0 and yields one refusal.
    if (names.indexOf(tool.name) < index) yield duplicateName[provider](tool.name);
    yield* declarationFaults[provider](tool, index);
  }
}

const duplicateName: Record<Provider, (name: string) => Refusal> = {
  openai: name => refusal(400, `Duplicate function name '${name}' in 'tools'.`),
  google: name => refusal(400, `Duplicate function declaration found: ${name}`),
  anthropic: () => refusal(400, 'tools: Tool names must be unique.'),
};

const declarationFaults: Record<Provider, (tool: OfferedTool, index: number) => Generator<Refusal>> = {
  *openai({ name, schema }, index) {
    if (!/^[a-zA-Z0-9_-]{1,64}$/.test(name)) {
      yield refusal(
        400,
        `Invalid 'tools[${index}].function.name': string does not match pattern. Expected a string that matches the pattern '^[a-zA-Z0-9_-]+$'.`,
        { param: `tools[${index}].function.name`, code: 'invalid_value' },
      );
    }
    // Needs the name and index of the tool at hand, so it is made anew for each tool; the faults
    // below differ in their reason alone.
    const invalid = (reason: string) =>
      refusal(400, `Invalid schema for function '${name}': ${reason}`, {
        param: `tools[${index}].function.parameters`,
        code: 'invalid_function_parameters',
      });
    if (schema.type !== 'object' || hasAlternatives(schema)) {
      yield invalid(
        "schema must have type 'object' and not have 'oneOf'/'anyOf'/'allOf'/'enum'/'not' at the top level.",
      );
    }
    for (const { path, node } of schemaNodes(schema)) {
      // The presence of the key is enough here, whatever it holds; the Google check below wants
      // `items` to be a record.
      if (node.type === 'array' && !('items' in node) && !('prefixItems' in node)) {
        yield invalid(
          `In context=(${path.map(step => `'${step}'`).join(', ')}), array schema missing items.`,
        );
      }
    }
  },

  *google({ name, schema }, index) {
    const at = `GenerateContentRequest.tools[0].function_declarations[${index}]`;
    if (!/^[a-zA-Z_][a-zA-Z0-9_.:-]{0,63}$/.test(name)) {
      yield refusal(
        400,
        `* ${at}.name: Invalid function name. Must start with a letter or an underscore. Must be alphameric (a-z, A-Z, 0-9), underscores (_), dots (.), colons (:), or dashes (-), with a maximum length of 64.\n`,
      );
    }
    for (const { path, node } of schemaNodes(schema)) {
      // The path becomes a dotted field: an array property `tags` without items is told as
      // `….parameters.properties.tags.items`.
      const field = `* ${at}.parameters.${path.join('.')}`;
      if (node.type === 'array' && !isRecord(node.items))
        yield refusal(400, `${field}.items: missing field.\n`);
      // An enum on a node without any type is refused too, not just one on numbers.
      if (node.enum && node.type !== 'string')
        yield refusal(400, `${field}.enum: only allowed for STRING type\n`);
    }
  },

  *anthropic({ name, schema }, index) {
    const at = `tools.${index}.custom`;
    if (!/^[a-zA-Z0-9_-]{1,128}$/.test(name)) {
      yield refusal(400, `${at}.name: String should match pattern '^[a-zA-Z0-9_-]{1,128}$'`);
    }
    // Independent of the next check: a schema with `anyOf` and no type yields both refusals.
    if (schema.type !== 'object') yield refusal(400, `${at}.input_schema.type: Field required`);
    if (hasAlternatives(schema)) {
      yield refusal(
        400,
        `${at}.input_schema: input_schema does not support oneOf, allOf, or anyOf at the top level`,
      );
    }
  },
};

const hasAlternatives = (schema: JsonRecord) => ['oneOf', 'anyOf', 'allOf'].some(key => key in schema);

/** Every schema inside a schema, with the way to it. */
function* schemaNodes(
  node: JsonRecord,
  path: string[] = [],
): Generator<{ path: string[]; node: JsonRecord }> {
  // Parents come before what they contain, so faults are told from the outside in.
  yield { path, node };
  for (const [name, property] of Object.entries(asRecord(node.properties))) {
    // Each level gets a new array, so a path already yielded does not change as the walk goes on.
    yield* schemaNodes(asRecord(property), [...path, 'properties', name]);
  }
  if (isRecord(node.items)) yield* schemaNodes(node.items, [...path, 'items']);
  // An option keeps the path of the schema that offers it; a fault inside it is told at that
  // field, without the option's number.
  for (const option of [...asList(node.anyOf), ...asList(node.oneOf)]) {
    yield* schemaNodes(asRecord(option), path);
  }
}
