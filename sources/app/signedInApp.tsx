/*
 * Nests the providers that the interface of an account needs and renders the layout innermost. The
 * host provider is outermost, so everything below can reach the host through its context. The row
 * marks are also passed by context, which leaves the list controls free of any knowledge of
 * sessions.
 */
import { ZanvoZodaHostProvider } from "@zanvo/zoda/hooks/hostProvider";
import type { StandaloneZanvoZodaHost } from "@zanvo/zoda/host/hostTypes";
import type { FetchFunction } from "@zanvo/zoda/lib/fetchFunction";
import { LlmProviderBranding } from "@zanvo/zoda/providers/catalog/branding/providerBranding";
import { ROW_INDICATOR_MARKS } from "@zanvo/zoda/sessionMarks/rowIndicatorMarks";
import { RowIndicatorContext } from "@zanvo/zoda/ui/controls/lists/rowIndicators";
import type { ReactElement } from "react";
import { AccountServices } from "./accountServices";
import { AppLayout } from "./appLayout";
import { ConnectionNotice } from "./connectionNotice";

export interface SignedInAppProps {
  readonly host: StandaloneZanvoZodaHost;
  /**
   * Goes to AccountServices alone. That component wraps the connection notice and the layout, so
   * both render within the services of the account.
   */
  readonly authorizedFetch: FetchFunction;
}

/** The interface of one open account. Mount it anew for another host: store hooks stay with their first. */
export function SignedInApp({ host, authorizedFetch }: SignedInAppProps): ReactElement {
  return (
    <ZanvoZodaHostProvider host={host}>
      <LlmProviderBranding>
        <RowIndicatorContext value={ROW_INDICATOR_MARKS}>
          <AccountServices authorizedFetch={authorizedFetch}>
            <ConnectionNotice>
              <AppLayout />
            </ConnectionNotice>
          </AccountServices>
        </RowIndicatorContext>
      </LlmProviderBranding>
    </ZanvoZodaHostProvider>
  );
}
