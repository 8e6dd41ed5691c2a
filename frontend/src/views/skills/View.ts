import { lazy } from "react";

// This view is large, so its code is loaded only when the user opens it.
export default lazy(() => import("./SkillHubView"));

declare module "../../navigation" {
  interface Views {
    skills: true;
  }
}
