/** The sentences for the server's workbench and task-control error codes. */
import { WORKBENCH_BRANCHES_NEEDED } from "./plan";

/**
 * Shared by `budget_pricing_unknown` and `workbench_budget_pricing_unknown`. The first code is
 * contained in the second, so with one sentence for both it makes no difference which of them is
 * recognised in a text. Without their table entries they would fall to the "budget_" and
 * "workbench_" prefixes, whose sentences do not mention pricing. The codes about missing pricing
 * consent keep sentences of their own, because there the call stopped before dispatch, while here
 * the run has known spend that is still enforced.
 */
const PRICING_UNKNOWN =
  "A model route has unknown pricing, so a dollar cap cannot cover calls on that route. Known spend is enforced. Stop this attempt and run again to confirm the exact model or enter rates.";
/**
 * Four codes share this: the task and safety variants with the "workbench_" prefix,
 * `task_stop_pending` and the bare `stop_pending`. The bare code matches none of the prefixes, so
 * the table entry is its only source of a sentence. `task_stop_pending` would otherwise fall to
 * "task_" and tell the user that the action does not apply, although a stop is under way. The
 * wording asks the user to check again rather than to repeat the stop. A planning turn that is
 * still stopping has a separate sentence, since what stops there is not a task's agent.
 */
const STOP_PENDING =
  "The agent is still being stopped. This usually takes a few seconds. Check again shortly.";
/**
 * Used for both `operator_stopped` and `operator_stop_confirmed`, so the user reads the same text
 * before and after the confirmation. No prefix covers codes that begin with "operator_", so each
 * of them needs its own table entry. Keep the difference from `operator_paused`: a paused task is
 * picked up with Continue where it stopped, while a stopped one starts from scratch with Run
 * again. `workbench_task_stopped` gives the same advice but does not say that the user stopped it.
 */
const OPERATOR_STOPPED = "You stopped this task. Use Run again to start it from scratch.";
/**
 * Serves `revision_conflict` and `workbench_revision_conflict`; the shorter code is part of the
 * longer one, and both have to read alike. The shorter one has no prefix to fall back on. Changes
 * to the plan or to a reviewed step have codes and sentences of their own, because the user has to
 * do something else there: reload the plan, or review the task again. This text is about the task
 * itself and asks for a reload before the next try.
 */
const REVISION_CONFLICT = "This task changed since you opened it. Reload it and try again.";
/**
 * Stands for `missing_heartbeat` and `heartbeat_deadline_elapsed`, two ways of reporting the same
 * silence. Neither code matches a prefix, so removing an entry would leave that code without a
 * sentence from this module. The text only states what happened to the earlier run and names no
 * button, unlike most of its neighbours. It therefore makes no promise about whether the task can
 * be continued or has to be run again.
 */
const NO_HEARTBEAT = "The earlier run stopped responding.";
/**
 * Covers `workbench_launch_outcome_unknown` and `daemon_spawn_outcome_unknown`. The second has no
 * matching prefix, and the first would fall to "workbench_launch_", which says that the run could
 * not be started. That is more than an unknown outcome can tell, so this text says only that
 * starting did not complete. The constant is exported, so a change to its wording also reaches
 * whatever imports it, not just the two table entries.
 */
export const LAUNCH_INCOMPLETE = "Starting the session did not complete. Try Start again.";
/**
 * Three codes lead here, from the queue, from the first message and from a missing reviewed item.
 * Their fallbacks would differ: the queue code would match "workbench_queue_", while
 * `workbench_reviewed_item_required` would miss "workbench_review_", because an "e" follows
 * "review" where the prefix has an underscore, and end at the general "workbench_". This sentence
 * is for a task not yet reviewed. A task that changed after its review has its own text, and so
 * does one that waits for the review of other work.
 */
const REVIEW_REQUIRED = "Review the task before running it.";
/**
 * Used for `workbench_queue_caller_stale` and `workbench_queue_binding_mismatch`. Both would
 * otherwise match "workbench_queue_", whose sentence speaks of a run request that was not accepted
 * and asks for another try. Here reloading is the whole remedy, so the text asks for nothing else.
 */
const PAGE_OUT_OF_DATE = "This page is out of date. Reload it.";
/**
 * Belongs to the mismatch and conflict codes of the session policy. The prefix
 * "workbench_session_policy_" would blame the budget attached to the session, which suits the
 * sibling codes for a missing, unreadable or invalid policy but not these two. A session from
 * another project or folder has its own sentence. Like the constants above, this one has to stay
 * before the table: the table reads it while the module loads, and a `const` read before its
 * declaration throws.
 */
const OTHER_TASK = "This session belongs to another task. Use Run again to start a new one.";

/** When a text mentions several codes, the earlier one in this table wins. */
export const WORKBENCH_ERROR_SENTENCES: Readonly<Record<string, string>> = {
  budget_reached:
    "This task used up its budget, so it was paused. Raise the budget to continue, or stop the task.",
  workbench_budget_reached:
    "This task used up its budget. Raise the budget to continue, or stop the task.",
  workbench_release_budget_reached:
    "The release budget is used up. Raise the release budget to continue, or stop the task.",
  budget_pricing_unknown: PRICING_UNKNOWN,
  workbench_budget_pricing_unknown: PRICING_UNKNOWN,
  workbench_budget_unavailable:
    "The budget of this task could not be read. Reload the task and try again.",
  planning_budget_usage_unavailable: "Planning spend could not be checked. Try again in a moment.",
  budget_raise_required:
    "The new budget has to be higher than what is already spent. Enter a larger amount.",
  workbench_pricing_consent_required:
    "This attempt reached a model route without exact pricing consent. The call stopped before dispatch. Stop this attempt, then run it again to confirm that model or enter both rates.",
  pricing_consent_required:
    "Open the task in Develop and confirm model pricing before starting the run.",
  budget_usage_unavailable:
    "The spend of this task could not be checked against its budget. Try again in a moment.",
  budget_exceeded: "The run went over its budget. Raise the budget to continue, or stop the task.",
  budget_exhausted: "The budget is used up. Raise the budget to continue, or stop the task.",
  setup_required:
    "No default model is set for this run. Choose a starting model in Project settings, or set an account default model, then try again.",
  workbench_task_stop_pending: STOP_PENDING,
  workbench_safety_stop_pending: STOP_PENDING,
  task_stop_pending: STOP_PENDING,
  stop_pending: STOP_PENDING,
  planning_budget_stop_pending:
    "The previous planning turn is still stopping. Try again in a few seconds.",
  workbench_task_stopped: "This task was stopped. Use Run again to start it from scratch.",
  operator_paused: "You paused this task. Continue to pick it up where it stopped.",
  operator_stopped: OPERATOR_STOPPED,
  operator_stop_confirmed: OPERATOR_STOPPED,
  automatic_retry_pending: "The last attempt failed and a retry is being prepared.",
  retry_exhausted:
    "The agent failed repeatedly, so automatic retries stopped. Continue to try again, or stop the task.",
  retry_ready: "The task is ready for another attempt. Continue to try again.",
  revision_conflict: REVISION_CONFLICT,
  workbench_revision_conflict: REVISION_CONFLICT,
  workbench_plan_revision_changed: "The plan changed since you opened it. Reload it and try again.",
  workbench_step_revision_changed:
    "A step of this task changed since you reviewed it. Review the task again.",
  work_item_not_found: "This task no longer exists. Reload the page.",
  workbench_safety_action_not_applicable:
    "That action does not apply to the task any more. Reload to see its state.",
  invalid_workbench_safety_action:
    "That action is not available for this task. Reload and try again.",
  idempotency_key_reused:
    "That action was already sent with different details. Reload and try again.",
  execution_tree_authority_unavailable:
    "The agent and its helpers could not all be reached, so the stop was not started. Try again.",
  task_control_authority_changed:
    "Control of this task changed while you were acting on it. Reload it and try again.",
  task_control_forbidden: "You are not allowed to pause or stop this task.",
  task_control_superseded: "Someone else took over this task. Reload it.",
  task_control_intent_missing: "The pause or stop request was not recorded. Try again.",
  task_archived: "This task is archived. Restore it before running it.",
  task_has_no_execution_owner: "No session is working on this task. Use Start to run it.",
  task_has_no_active_attempt: "This task is not running. Use Run again to start it.",
  task_session_taken_over: "Another session took over this task. Reload it.",
  task_already_owned:
    "Another session already owns this task. Open that session, or stop it first.",
  task_not_cancellable: "This task can no longer be cancelled. Reload to see its state.",
  task_paused_or_blocked: "This task is paused or blocked. Continue it first.",
  task_paused_unverified: "The pause of this task is not confirmed yet. Check again shortly.",
  task_usage_attribution_unavailable:
    "Spend for earlier runs of this task cannot be matched to it, so its cost shows as unknown.",
  workbench_stop_target_changed:
    "A different attempt is running now. Reload the task before stopping it.",
  workbench_stop: "The task was stopped.",
  missing_heartbeat: NO_HEARTBEAT,
  heartbeat_deadline_elapsed: NO_HEARTBEAT,
  workbench_project_intelligence_disabled:
    "Enable Project Intelligence for this project before starting a task. Use Enable for this project in the Project Intelligence setting.",
  workbench_launch_scope_mismatch:
    "This run was prepared for a different project, task or folder than the one you started. Reload the task and start it again.",
  workbench_launch_fence_changed:
    "The task changed while it was starting. Reload it and start it again.",
  workbench_launch_outcome_unknown: LAUNCH_INCOMPLETE,
  daemon_spawn_outcome_unknown: LAUNCH_INCOMPLETE,
  workbench_launch_unavailable: "Tasks cannot be started right now. Try Start again in a moment.",
  workbench_launch_snapshot_not_allowed:
    "These saved settings cannot be used for this run. Check Run settings and start it again.",
  invalid_workbench_launch: "The run request was not valid. Check Run settings and start it again.",
  workbench_item_already_owned:
    "A session is already working on this task. Open that session, or stop it first.",
  workbench_item_not_runnable:
    "This task cannot run in its current state. Reload to see its state.",
  workbench_dependency_review_required:
    "This task depends on work that needs a review. Review that work first.",
  workbench_parallel_limit:
    "The limit of tasks running at the same time was reached. Wait for one to finish.",
  workbench_agent_limit:
    "The limit of agents for this project was reached. Wait for one to finish.",
  workbench_queue_changed_or_launch_in_progress:
    "The queue changed, or a task is already starting. Reload and try again.",
  workbench_queue_review_required: REVIEW_REQUIRED,
  workbench_queue_scope_required:
    "The queue does not name its project. Reload the page and run the queue again.",
  workbench_queue_launch_scope_required:
    "The queue has no place to run. Choose a machine and a folder in Run settings.",
  workbench_queue_snapshot_required:
    "The queue has no saved run settings. Open Run settings, then run the queue again.",
  workbench_queue_caller_stale: PAGE_OUT_OF_DATE,
  workbench_queue_binding_mismatch: PAGE_OUT_OF_DATE,
  workbench_queue_authorization_unavailable:
    "Your permission to run the queue could not be checked. Try again in a moment.",
  invalid_workbench_queue_request:
    "The queue request was not valid. Reload the page and try again.",
  workbench_plan_required: "Add the task to the plan first (the plus button), then run it.",
  workbench_plan_unavailable_or_invalid:
    "The plan could not be loaded. Reload the page and try again.",
  workbench_project_unavailable: "The project could not be loaded. Reload the page and try again.",
  workbench_initial_prompt_required:
    "The run has no first message. Reload the task and start it again.",
  workbench_initial_prompt_requires_reviewed_item: REVIEW_REQUIRED,
  workbench_reviewed_item_required: REVIEW_REQUIRED,
  workbench_reviewed_revision_changed: "The task changed after you reviewed it. Review it again.",
  workbench_session_archived: "This session is archived. Use Run again to start a new one.",
  workbench_session_policy_required:
    "This session has no budget attached. Use Run again to start a new one.",
  workbench_session_policy_mismatch: OTHER_TASK,
  workbench_session_policy_conflict: OTHER_TASK,
  workbench_session_policy_unavailable:
    "The budget of this session could not be read. Try again in a moment.",
  workbench_session_policy_invalid:
    "The budget of this session is not valid. Use Run again to start a new one.",
  workbench_session_scope_conflict:
    "This session belongs to another project or folder. Use Run again to start a new one.",
  workbench_resume_admission_failed:
    "The session could not be continued. Reload the task, or use Run again.",
  workbench_resume_cwd_scope_mismatch:
    "This session ran in a different folder. Use Run again to start a new one.",
  workbench_resume_runtime_mode_invalid:
    "This session cannot continue with these run settings. Use Run again to start a new one.",
  workbench_explicit_recovery_required:
    "The agent stopped unexpectedly. Review and recover the session, or use Run again.",
  workbench_recovery_outcome_unknown:
    "Recovery may or may not have started. Reload and check the task before trying again.",
  workbench_recovery_review_changed:
    "The task changed after you reviewed the recovery. Review it again.",
  workbench_recovery_review_changed_or_dispatch_in_progress:
    "The task changed, or its recovery is already under way. Reload and check the task.",
  workbench_recovery_unavailable:
    "This session cannot be recovered right now. Try again, or use Run again.",
  workbench_recovery_session_not_ready:
    "The session is not ready to be recovered yet. Try again in a few seconds.",
  workbench_recovery_session_not_found:
    "The session to recover no longer exists. Use Run again to start a new one.",
  workbench_team_roster_required: "A team run needs its team. Choose the agents in Run settings.",
  workbench_manager_required: "A team run needs a manager. Choose one in Run settings.",
  workbench_orchestrator_not_supported:
    "This kind of run is not supported for tasks. Choose another one in Run settings.",
  workbench_work_item_required: "No task is selected. Choose a task, then use Start.",
  workbench_work_cannot_remove: "This task cannot be removed while it is running. Stop it first.",
  workbench_inventory_too_large: "The project has too many tasks to load. Archive finished ones.",
  workbench_verification_admission_unconfirmed:
    "The result check may not have started. Reload and check the task before trying again.",
  workbench_verification_owner_changed:
    "Another session took over the result check. Reload the task.",
  workbench_updated: "The task was updated.",
  invalid_workbench_versions: WORKBENCH_BRANCHES_NEEDED,
};

/** For codes that the table lacks; the first matching prefix wins. */
export const WORKBENCH_PREFIX_SENTENCES: readonly (readonly [prefix: string, sentence: string])[] =
  [
    [
      "workbench_recovery_",
      "The session could not be recovered. Reload the task, or use Run again to start a new session.",
    ],
    [
      "workbench_session_policy_",
      "The budget attached to this session could not be used. Use Run again to start a new session.",
    ],
    ["workbench_launch_", "The run could not be started. Reload the task and start it again."],
    ["workbench_queue_", "The run request could not be accepted. Reload and try again."],
    ["workbench_review_", "The review settings do not allow this. Check the task review policy."],
    ["workbench_verif", "The result check could not be completed. Try again."],
    [
      "retry_",
      "The automatic retry could not continue. Continue the task manually, or use Run again.",
    ],
    ["task_control_", "The pause or stop request could not be completed. Reload and try again."],
    ["task_", "That action does not apply to the task as it is now. Reload to see its state."],
    ["planning_budget_", "Planning spend limits blocked this. Reload and try again."],
    ["budget_", "A budget limit blocked this. Check the task budget."],
    ["workbench_", "The task could not do that right now. Reload and try again."],
  ];
