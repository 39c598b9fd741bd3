/** Reads the progress, features and running attempts of projects. */
import { asRecord } from "@zanvo/zoda/lib/records";
import {
  fetchProjectIntelligenceCurrentRecords,
  fetchProjectProgressSnapshot,
  type ProjectIntelligenceRecord,
  type ProjectProgressSnapshot,
} from "@zanvo/zoda/sync/apiProjectIntelligence";
import {
  type ExecutionProgressOverview,
  fetchProjectIntelligenceExecutionProgress,
} from "@zanvo/zoda/sync/apiProjectIntelligenceExecutionProgress";

const MAX_CONCURRENT_LOADS = 4;

export interface SuiteProject {
  readonly id: string;
  readonly title: string;
}

export interface SuiteProjectWork {
  readonly project: SuiteProject;
  readonly snapshot: ProjectProgressSnapshot;
  readonly features: readonly ProjectIntelligenceRecord[];
  readonly execution: ExecutionProgressOverview | null;
  /** The realtime connection under which this was read. A later one may have missed events. */
  readonly connectionGeneration: number;
}

/** Null when the project could not be read. Never rejects. */
export async function readProjectWork(
  project: SuiteProject,
  accountId: string,
  connectionGeneration: number,
): Promise<SuiteProjectWork | null> {
  try {
    const [snapshot, features, execution] = await Promise.all([
      fetchProjectProgressSnapshot(project.id),
      // Without an abort signal, this read can share a request with other record kinds.
      fetchProjectIntelligenceCurrentRecords(project.id, "feature"),
      fetchProjectIntelligenceExecutionProgress(project.id, accountId).catch(nullUnlessRefused),
    ]);
    if (snapshot.accountId !== accountId) return null;
    return { project, snapshot, features, execution, connectionGeneration };
  } catch {
    return null;
  }
}

/** Loads at most four sources at a time and returns the results in input order. */
export async function mapSidebarSources<Source, Result>(
  sources: readonly Source[],
  load: (source: Source) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = [];
  const unclaimed = sources.entries();
  const work = async (): Promise<void> => {
    for (const [index, source] of unclaimed) results[index] = await load(source);
  };
  await Promise.all(Array.from({ length: Math.min(MAX_CONCURRENT_LOADS, sources.length) }, work));
  return results;
}

function nullUnlessRefused(error: unknown): null {
  const { status } = asRecord(error);
  if (status === 401 || status === 403) throw error;
  return null;
}
