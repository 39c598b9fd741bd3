/** Usage and cost reads. Fields beyond the checked ones pass through to the caller. */
import { count, nonNegativeNumber } from "@zanvo/zoda/lib/schemas";
import { pathSegment } from "@zanvo/zoda/lib/urlPath";
import { discardResponseBody, requestJson, requestOk } from "@zanvo/zoda/server/requests";
import * as v from "valibot";

const costCoverageSchema = v.pipe(
  v.looseObject({
    /** Millionths of the unit in which costs are shown. */
    costMicros: nonNegativeNumber,
    knownCostCalls: count,
    unknownCostCalls: count,
  }),
  // A positive cost must rest on at least one call of known cost.
  v.check((row) => row.knownCostCalls > 0 || row.costMicros === 0),
);

const dayFieldsSchema = v.looseObject({
  day: v.pipe(v.string(), v.regex(/^\d{4}-\d{2}-\d{2}$/)),
  totalTokens: v.nullable(count),
});

const costRowsSchema = v.object({ rows: v.array(costCoverageSchema) });
const anyRowsSchema = v.object({ rows: v.array(v.unknown()) });
const dayRowsSchema = v.object({
  rows: v.array(v.intersect([costCoverageSchema, dayFieldsSchema])),
});

export type CostCoverage = v.InferOutput<typeof costCoverageSchema>;
export type AnalyticsDayRow = CostCoverage & v.InferOutput<typeof dayFieldsSchema>;

/** "project" and "session" take an id; any other scope covers the whole account. */
export type AnalyticsScope = string;

/** Null when the server refuses; a failed request throws. */
export function fetchZodaUsageStats(workspaceId?: string | null): Promise<unknown> {
  return readOrNull(
    workspaceId ? `/v1/usage?workspaceId=${encodeURIComponent(workspaceId)}` : "/v1/usage",
  );
}

export function fetchAnalyticsSummary(scope: AnalyticsScope, id?: string): Promise<CostCoverage[]> {
  return getRows(costRowsSchema, () => `summary${scopeQuery(scope, id)}`);
}

export function fetchAnalyticsTools(scope: AnalyticsScope, id?: string): Promise<unknown[]> {
  return getRows(anyRowsSchema, () => `tools${scopeQuery(scope, id)}`);
}

export function fetchAnalyticsTurns(scope: AnalyticsScope, id?: string): Promise<unknown[]> {
  return getRows(anyRowsSchema, () => `turns${scopeQuery(scope, id)}`);
}

export function fetchAnalyticsHeatmap(days = 365): Promise<AnalyticsDayRow[]> {
  return readAnalyticsDays(`/v1/analytics/heatmap?days=${days}`);
}

export function fetchAnalyticsDaily(days = 30): Promise<AnalyticsDayRow[]> {
  return readAnalyticsDays(`/v1/analytics/daily?days=${days}`);
}

export function fetchAnalyticsModelDaily(days = 30): Promise<CostCoverage[]> {
  return getRows(costRowsSchema, () => `model-daily?days=${days}`);
}

export function fetchAnalyticsAgents(sessionId: string): Promise<CostCoverage[]> {
  return getRows(costRowsSchema, () => `agents?sessionId=${encodeURIComponent(sessionId)}`);
}

export function fetchAnalyticsSessionBreakdown(sessionId: string): Promise<CostCoverage | null> {
  return getChecked(costCoverageSchema, () => `session/${pathSegment(sessionId)}/breakdown`);
}

export function fetchAnalyticsComposition(
  scope: AnalyticsScope,
  id?: string,
): Promise<CostCoverage | null> {
  return getChecked(costCoverageSchema, () => `composition${scopeQuery(scope, id)}`);
}

function scopeQuery(scope: AnalyticsScope, id?: string): string {
  const idPart =
    id && (scope === "project" || scope === "session")
      ? `&${scope}Id=${encodeURIComponent(id)}`
      : "";
  return `?scope=${encodeURIComponent(scope)}${idPart}`;
}

async function getRows<Row>(
  schema: v.GenericSchema<unknown, { rows: Row[] }>,
  route: () => string,
): Promise<Row[]> {
  return (await getChecked(schema, route))?.rows ?? [];
}

/** Null on every failure. The route is a function because building it from an id can throw too. */
async function getChecked<Result>(
  schema: v.GenericSchema<unknown, Result>,
  route: () => string,
): Promise<Result | null> {
  try {
    return v.parse(schema, await readOrNull(`/v1/analytics/${route()}`));
  } catch {
    return null;
  }
}

async function readOrNull(path: string): Promise<unknown> {
  const response = await requestOk(path);
  if (response.ok) return response.json();
  await discardResponseBody(response);
  return null;
}

/** A chart must not mistake a failure for days without usage, so these reads throw. */
async function readAnalyticsDays(path: string): Promise<AnalyticsDayRow[]> {
  const parsed = v.safeParse(dayRowsSchema, await requestJson(path));
  if (!parsed.success) throw new Error("Usage history is unavailable.");
  return parsed.output.rows;
}
